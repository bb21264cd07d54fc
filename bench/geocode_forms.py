#!/usr/bin/env python3
"""Addresses and places of the reference data in the ways that people write them, as queries for bench/geocode.

    bench/geocode_forms.py [WAYS.txt [SEED [COUNT]]]

asks the locators that bench/geocode has made for the ways of bench/ways.txt, or of a file of your own: plain ones, and
those that no style lists. Beside each way stands how many of COUNT addresses were found within 250 m, how many farther
away, and how many were answered though neither the town nor its postal code has such a street, in per cent.

Each form takes some records of every source. A seed chooses other records, to try a change on those that nobody has
looked at.
"""
import collections, csv, itertools, os, random, re, subprocess, sys, unicodedata
from pathlib import Path

sys.dont_write_bytecode = True
from geocode_tables import read

ROOT = Path(__file__).resolve().parent.parent
SHARED, OUT = ROOT / "../shared", ROOT / "out/geocode"

STATES = {"VT": "Vermont", "MD": "Maryland", "MA": "Massachusetts", "ON": "Ontario", "NC": "North Carolina",
          "MT": "Montana"}
TYPES = {"ST": "Street", "AVE": "Avenue", "RD": "Road", "DR": "Drive", "LN": "Lane", "CT": "Court", "PL": "Place",
         "BLVD": "Boulevard", "TER": "Terrace", "CIR": "Circle", "HWY": "Highway", "SQ": "Square", "TRL": "Trail"}
DIRECTIONS = {"N": "North", "S": "South", "E": "East", "W": "West", "NE": "Northeast", "SW": "Southwest"}
ORDINALS = dict(zip("1ST 2ND 3RD 4TH 5TH 6TH 7TH 8TH 9TH 10TH".split(),
                    "First Second Third Fourth Fifth Sixth Seventh Eighth Ninth Tenth".split()))
UNITS = ["Apt 4B", "#12", "# 12", "Suite 200", "Unit A", "Ste. 12", "Apt #4", "Bldg C", "Floor 2", "2nd Floor", "Rm 12",
         "Lot 5", "Trlr 7", "Building 4 Apt 2", "PH 2", "Rear", "PO Box 123"]
HIGHWAYS = ["US {}", "US-{}", "U.S. Highway {}", "Route {}", "Hwy {}", "Rt {}"], \
           ["VT-{}", "VT {}", "State Route {}", "Route {}", "Highway {}", "SR {}", "Vermont {}"]


def join(*parts):
    return " ".join(part for part in parts if part)


def misspelt(text, choose):
    """One letter is missing, doubled, another one, or stands behind the next one."""
    letters = [i for i, unit in enumerate(text) if unit.isalpha()]
    while letters:
        i = choose(letters)
        before, letter, behind = text[:i], text[i], text[i + 1:]
        new = before + choose([behind, letter + letter + behind, behind[:1] + letter + behind[1:],
                               choose("aeiounrtls") + behind])
        if new.lower() != text.lower():
            return new


class Address(dict):
    """A row of the address points, or a numbered end of a street; or a crossing, with the names a and b."""
    __getattr__ = dict.get

    def street(self, **changed):
        return join(*((self | changed)[c] for c in ("prefix_dir", "prefix_type", "name", "suffix_type", "suffix_dir")))

    def zone(self):
        return f"{self.city}, {self.state} {self.zip}".strip()

    def text(self, street=None, number=None, behind=""):
        return f"{number or self.number} {street or self.street()}{behind}, {self.zone()}"


def highway(a, choose):
    found = re.fullmatch(r"(VT|US) ROUTE (\d+\w?)", a.name.upper())
    return found and a.text(join(choose(HIGHWAYS[found[1] == "VT"]).format(found[2]), a.suffix_dir))


def other_direction(a):
    return (a.prefix_dir or a.suffix_dir) and "ROUTE" not in a.name.upper()


# Each gives a text, or nothing where the form does not fit the address.
ADDRESSES = {
    "as in the data": lambda a, c: a.text(),
    "a flat or a box": lambda a, c: a.text(behind=c([" ", ", "]) + c(UNITS)),
    "a flat in front": lambda a, c: c(["Apt 4B, ", "Unit 5 - ", "#4, ", "Suite 200, "]) + a.text(),
    "an addressee in front": lambda a, c: c(["City Hall, ", "Acme Hardware, ", "c/o Jane Doe, "]) + a.text(),
    "12A, 12-A, 12 A": lambda a, c: re.fullmatch("[A-D]", a.number_suffix or "") and a.text(
        number=a.number + c(["", "-", " "]) + a.number_suffix),
    "12 1/2, 12½": lambda a, c: a.number_suffix == "1/2" and a.text(number=a.number + c([" 1/2", "½", " ½"])),
    "12-14, 12/14, 12 - 14": lambda a, c: a.text(number=f"{a.number}{c(['-', '/', ' - '])}{int(a.number) + 2}"),
    "types and directions in full": lambda a, c: a.text(a.street(
        prefix_dir=DIRECTIONS.get(a.prefix_dir, a.prefix_dir), suffix_dir=DIRECTIONS.get(a.suffix_dir, a.suffix_dir),
        suffix_type=TYPES.get(a.suffix_type.upper(), a.suffix_type))),
    "the direction at the other end": lambda a, c: other_direction(a) and a.text(
        a.street(prefix_dir=a.suffix_dir, suffix_dir=a.prefix_dir)),
    "no direction": lambda a, c: other_direction(a) and a.text(a.street(prefix_dir="", suffix_dir="")),
    "no type": lambda a, c: a.suffix_type and a.text(a.street(suffix_type="")),
    "First for 1st": lambda a, c: a.name.upper() in ORDINALS and a.text(a.street(name=ORDINALS[a.name.upper()])),
    "a highway by its number": highway,
    "two words as one": lambda a, c: re.fullmatch("[A-Za-z]{3,} [A-Za-z]{3,}", a.name) and a.text(
        a.street(name=a.name.replace(" ", c(["", "-"])))),
    "N, S, E, W for the town's first word": lambda a, c: re.match("(North|South|East|West) ", a.city) and Address(
        a | {"city": re.sub(r"^(\w)\w+", r"\1", a.city)}).text(),
    "no commas, lower case": lambda a, c: a.text().replace(",", "").lower(),
    "only the town": lambda a, c: f"{a.number} {a.street()}, {a.city}",
    "only the postal code": lambda a, c: a.zip and f"{a.number} {a.street()}, {a.zip}",
    "the state in full, a country": lambda a, c: f"{a.number} {a.street()}, {a.city}, {STATES[a.state]} {a.zip}, " + (
        "Canada" if a.state == "ON" else c(["USA", "U.S.A.", "United States"])),
    "a part of the town": lambda a, c: a.text(behind=", " + c(["West End", "Downtown", "Old Mill Village"])),
    "a village in place of the town": lambda a, c: a.zip and Address(a | {"city": "Riverton"}).text(),
    "a county": lambda a, c: f"{a.number} {a.street()}, {a.city}, Orange County, {a.state}",
    "the town first": lambda a, c: f"{a.zone()}, {a.number} {a.street()}",
    "the number last": lambda a, c: f"{a.street()} {a.number}, {a.zone()}",
    "brackets, bars, dashes": lambda a, c: f"{a.number} {a.street()}" + c([f" ({a.city})", f" | {a.zone()}",
                                                                            f" - {a.zone()}"]),
}
CROSSINGS = {
    "a crossing: &, and, at": lambda a, c: f"{a.a}{c([' & ', ' and ', ' at ', ' @ '])}{a.b}, {a.zone()}",
    "a crossing: /, +, x, no blanks": lambda a, c: f"{a.a}{c(['/', ' / ', ' + ', '&', ' x '])}{a.b}, {a.zone()}",
    "a crossing: corner of": lambda a, c: f"{c(['Corner of', 'intersection of'])} {a.a} and {a.b}, {a.zone()}",
}


def degrees(p, choose):
    x, y = float(p["lon"]), float(p["lat"])
    return choose([f"{y}, {x}", f"{y} {x}", f"{abs(y)}° {'NS'[y < 0]}, {abs(x)}° {'EW'[x < 0]}"])


PLACES = {
    "a town and its state": lambda p, c: f"{p['name']}, {p['admin1_code']}",
    "a town, its county and state": lambda p, c: f"{p['name']}, {p['admin2_name']}, {p['admin1_name']}, USA",
    "a town without accents": lambda p, c: "".join(
        u for u in unicodedata.normalize("NFD", f"{p['name']}, {p['admin1_name']}") if not unicodedata.combining(u)),
    "coordinates": degrees,
    "a town misspelt": lambda p, c: len(p["name"]) > 4 and f"{misspelt(p['name'], c)}, {p['admin1_code']}",
}


def houses(data):
    """Those that stand in one place: the others have no single truth."""
    places = collections.defaultdict(list)
    for row in read(data / "address_points.csv.xz"):
        places[row["number"], row["full_street"].upper(), row["city"]].append(row)
    for same in places.values():
        if all(abs(float(r[c]) - float(same[0][c])) < 0.001 for r in same for c in ("lon", "lat")):
            yield Address(same[0])


def street_ends(data):
    """Short streets by their first number, and crossings of two."""
    meeting = collections.defaultdict(dict)
    for row in read(data / "streets.csv.xz"):
        line = re.findall(r"-?[\d.]+ -?[\d.]+", row["wkt"])
        city = row["left_city"] or row["right_city"]
        for end in (line[0], line[-1]):
            meeting[end][row["full_name"]] = row | {"city": city, "zip": row["left_zip"] or row["right_zip"]}
        (x1, y1), (x2, y2) = (map(float, end.split()) for end in (line[0], line[-1]))
        if row["left_from"] and row["left_city"] and abs(x1 - x2) < 0.002 and abs(y1 - y2) < 0.0015:
            yield Address(row | {"number": row["left_from"], "city": row["left_city"], "zip": row["left_zip"],
                                 "lon": (x1 + x2) / 2, "lat": (y1 + y2) / 2})
    for end, streets in meeting.items():
        if len(streets) == 2 and not any("RAMP" in name.upper() for name in streets):
            x, y = end.split()
            yield Address(next(iter(streets.values())) | dict(zip("ab", streets)) | {"lon": x, "lat": y})


def shuffled(data, chance):
    """The addresses, from every source in turn, and the crossings."""
    sources = collections.defaultdict(list)
    for a in itertools.chain(houses(data), street_ends(data)):
        if a.a or a.number.isdigit():
            sources["crossings" if a.a else (a.source, "full_street" in a)].append(a)
    for rows in sources.values():
        chance.shuffle(rows)
    crossings = sources.pop("crossings")
    return [a for rows in itertools.zip_longest(*sources.values()) for a in rows if a], crossings


def write_queries(data, folder, seed=1, count=200):
    """forms.csv and form_places.csv: id, form, query, lon, lat."""
    chance = random.Random(seed)

    def write(name, forms, records):
        with open(folder / name, "w", encoding="utf-8", newline="") as f:
            out = csv.writer(f, lineterminator="\n")
            out.writerow(["id", "form", "query", "lon", "lat"])
            ids = itertools.count()
            for form, rows in ((form, records(form)) for form in forms):
                texts = ((forms[form](row, chance.choice), row) for row in rows)
                for text, row in itertools.islice(((t, r) for t, r in texts if t), count):
                    out.writerow([next(ids), form, text, row["lon"], row["lat"]])

    mixed, crossings = shuffled(data, chance)
    write("forms.csv", ADDRESSES | CROSSINGS, lambda form: crossings if form in CROSSINGS else mixed)

    places = [p for p in read(data / "places.csv.xz") if int(p["population"] or 0) > 5000]
    chance.shuffle(places)
    in_states = [p for p in places if p["country"] == "US" and p["admin2_name"]]
    write("form_places.csv", PLACES, lambda form: places if "accents" in form or "coord" in form else in_states)


# ---- The ways of ways.txt ----------------------------------------------------------------------

WORDED = "Zero One Two Three Four Five Six Seven Eight Nine Ten Eleven Twelve".split()


class Pieces:
    """What ways.txt calls the parts of an address. One that the address lacks is empty."""

    def __init__(self, address, post_towns, choose):
        self.a, self.post_towns, self.choose = address, post_towns, choose

    def get(self, name):
        a = self.a
        long = {"prefix_dir": DIRECTIONS.get(a.prefix_dir, ""), "suffix_type": TYPES.get(a.suffix_type.upper(), "")}

        def line(number=a.number, **changed):
            return all(changed.values()) and f"{number} {a.street(**changed)}"

        def error(column, text):
            return len(text) > 2 and line(**{column: misspelt(text, self.choose)})

        post_town = self.post_towns.get(a.zip, "")
        return {
            "line": line, "street": a.street, "full": a.text,
            "other number": lambda: str(int(a.number) + 2),
            "worded number": lambda: WORDED[int(a.number)] if 0 < int(a.number) < len(WORDED) else "",
            "scanned number": lambda: re.search("[01]", a.number) and a.number.replace("0", "O").replace("1", "l"),
            "number code": lambda: a.zip.isdigit() and str(int(a.zip)),
            "long line": lambda: line(**{column: text for column, text in long.items() if text}),
            "long state": lambda: STATES[a.state],
            "short line": lambda: a.suffix_type and f"{a.number} {a.street(suffix_type='')}",
            "foreign line": lambda: a.suffix_type and line(suffix_type="Strasse"),
            "joined line": lambda: a.suffix_type and Pieces(
                Address(a | {"name": a.name + a.suffix_type}), {}, self.choose).get("short line"),
            "post town": lambda: post_town.upper() != a.city.upper() and post_town,
            "other state": lambda: self.choose([state for state in STATES if state != a.state]),
            "far code": lambda: a.zip and self.choose([code for code in self.post_towns if code[0] != a.zip[0]]),
            "full~": lambda: misspelt(a.text(), self.choose),
            "name~": lambda: len(a.name) > 4 and error("name", a.name),
            "short name~": lambda: a.suffix_type and len(a.name) > 4 and (
                f"{a.number} {a.street(suffix_type='', name=misspelt(a.name, self.choose))}"),
            "lane~": lambda: a.lane and len(a.name) > 4 and a.street(name=misspelt(a.name, self.choose)),
            "a~": lambda: misspelt(a.a, self.choose),
            "type~": lambda: error("suffix_type", long["suffix_type"]),
            "direction~": lambda: error("prefix_dir", long["prefix_dir"]),
            "city~": lambda: len(a.city) > 4 and misspelt(a.city, self.choose),
            "state~": lambda: misspelt(STATES[a.state], self.choose),
        }.get(name, lambda: a[name])()


def read_ways(path):
    for line in open(path, encoding="utf-8"):
        if line.strip() and not line.startswith("#"):
            yield line.strip()


def write_way(way, pieces):
    """The text, or None where the address lacks a part of it."""
    text = re.sub(r"\\(u[0-9a-f]{4}|[rnt])", lambda m: m[0].encode().decode("unicode_escape"), way)
    lacks = False

    def piece(match):
        nonlocal lacks
        value = pieces.get(match[1])
        lacks |= not value
        return str(value or "")

    text = re.sub(r"\{([a-z ]+~?)\}", piece, text)
    text = re.sub(r"\{([^{}]*\|[^{}]*)\}", lambda m: pieces.choose(m[1].split("|")), text)
    text, _, change = text.partition(" => ")
    if change.startswith("blanks "):
        text = text.replace(" ", change[7:])
    return None if lacks else getattr(text, change)() if change in ("lower", "upper") else text


def write_ways(data, ways, folder, seed=1, count=100):
    """ways.csv and ways_fields.csv: id, form, the query, lon, lat. Those without a place ask for a street that is not
    there. A lane is so short that it is one place."""
    chance = random.Random(seed)
    there, crossings = shuffled(data, chance)
    zones_of, places_of = collections.defaultdict(set), collections.defaultdict(list)
    for a in there:
        zones_of[a.name.upper()] |= {a.city.upper(), a.zip}
        places_of[a.street().upper(), a.city].append((float(a.lon), float(a.lat)))
    for a in there:
        places = places_of[a.street().upper(), a.city]
        is_short = len(places) > 2 and all(max(axis) - min(axis) < 0.002 for axis in zip(*places))
        a["lane"] = a.street() if is_short else ""
    alone = [a for a in there if len(zones_of[a.name.upper()]) == 2]
    zones = sorted({(a.city, a.state, a.zip) for a in there if a.zip})
    post_towns = {row["postal_code"]: row["place_name"] for row in read(data / "postal_codes.csv.xz")}

    def elsewhere(rows):
        for _ in range(100 * count):
            a, zone = chance.choice(rows), chance.choice(zones)
            if not {zone[0].upper(), zone[2]} & zones_of[a.name.upper()] and not re.search(r"\d", a.name):
                yield Address(a | dict(zip(("city", "state", "zip"), zone)) | {"lon": "", "lat": ""})

    def addresses(way):
        """Those that are there, and those that are not. Without a town or code only a street whose name is in one town
        has a single truth, and none is elsewhere."""
        if not re.search(r"\{(full|city|zip|post town|number code)", way):
            return alone, []
        rows = crossings if re.search(r"\{a~?\}", way) else there
        return rows, elsewhere(rows)

    queries = {"ways": [["id", "form", "query", "lon", "lat"]],
               "ways_fields": [["id", "form", "Street", "City", "State", "Zip", "lon", "lat"]]}
    ids = itertools.count()
    for way in ways:
        fields = [cell.strip() for cell in way.split("||")]
        for rows in addresses(way):
            texts = (([write_way(cell, pieces) for cell in fields], pieces.a)
                     for pieces in (Pieces(a, post_towns, chance.choice) for a in rows))
            for cells, a in itertools.islice(((cells, a) for cells, a in texts if None not in cells), count):
                queries["ways_fields" if len(cells) > 1 else "ways"].append([next(ids), way, *cells, a.lon, a.lat])
    for name, rows in queries.items():
        with open(folder / f"{name}.csv", "w", encoding="utf-8", newline="") as f:
            csv.writer(f, lineterminator="\n").writerows(rows)


def ask_ways(folder, ask):
    """For each way, how many are found, found elsewhere, and answered though they are not there, in per cent."""
    from score import metres
    shares = collections.defaultdict(lambda: collections.defaultdict(list))
    for name in ("ways", "ways_fields"):
        queries = list(csv.DictReader(open(folder / f"{name}.csv", encoding="utf-8")))
        if not queries:
            continue
        ask(folder / f"{name}.csv", folder / f"{name}_results.csv")
        answers = {row["id"]: row for row in csv.DictReader(open(folder / f"{name}_results.csv", encoding="utf-8"))}
        for q in queries:
            a, share = answers.get(q["id"]), shares[q["form"]]
            if q["lon"]:
                is_near = a and metres(*(float(row[column]) for row in (q, a) for column in ("lon", "lat"))) <= 250
                share["found"].append(bool(is_near))
                share["wrong"].append(bool(a and not is_near))
            else:
                share["absent"].append(bool(a))
    return {way: {what: 100 * sum(each) / len(each) for what, each in share.items()} for way, share in shares.items()}


def main(ways=ROOT / "bench/ways.txt", seed=1, count=100):
    sys.path.append(str(SHARED / "yardstick"))
    write_ways(SHARED / "data", read_ways(ways), OUT, int(seed), int(count))
    shares = ask_ways(OUT, lambda queries, results: subprocess.run(
        [ROOT / "out/release/bench_geocode", OUT / "locators/All", queries, results, "--clients", str(os.cpu_count())],
        check=True, stdout=subprocess.DEVNULL))
    columns = ["found", "wrong", "absent"]
    known = {column: [share[column] for share in shares.values() if column in share] for column in columns}
    shares["all"] = {column: sum(each) / len(each) for column, each in known.items() if each}
    print(f"{'per cent':<88}" + "".join(f"{column:>8}" for column in columns))
    for way, share in shares.items():
        print(f"{way[:87]:<88}" + "".join(f"{share[c]:>8.1f}" if c in share else f"{'-':>8}" for c in columns))


if __name__ == "__main__":
    main(*sys.argv[1:])
