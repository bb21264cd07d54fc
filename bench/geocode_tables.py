"""The reference data as tables for the locators of bench/geocode. Alternate names of streets become rows."""
import collections, csv, itertools, lzma, random
from bisect import bisect_left, bisect_right

NAME = ["prefix_dir", "prefix_type", "name", "suffix_type", "suffix_dir"]
HOUSE = ["number", "number_suffix", *NAME, "city", "state", "zip", "lon", "lat"]
LINE = ["left_from", "left_to", "right_from", "right_to", *NAME, "city", "state", "zip", "wkt"]


def read(path):
    with lzma.open(path, "rt", encoding="utf-8", newline="") as f:
        yield from csv.DictReader(f)


def write(path, rows, columns):
    with open(path, "w", encoding="utf-8", newline="") as f:
        out = csv.DictWriter(f, columns, extrasaction="ignore", lineterminator="\n")
        out.writeheader()
        out.writerows(rows)


def streets(files):
    for file in files:
        for row in read(file):
            yield row
            for name in filter(None, row["alt_names"].split("|")):
                yield row | dict.fromkeys(NAME, "") | {"name": name}


def write_tables(data, folder, more_streets):
    sides = [f"{side}_{what}" for side in ("left", "right") for what in ("from", "to", "zip", "city")]
    write(folder / "streets.csv", streets([data / "streets.csv.xz", *more_streets]), [*NAME, *sides, "state", "wkt"])
    write(folder / "points.csv", read(data / "address_points.csv.xz"), HOUSE)
    write(folder / "postal_codes.csv", read(data / "postal_codes.csv.xz"),
          ["postal_code", "place_name", "admin1_code", "lon", "lat"])
    write(folder / "places.csv", read(data / "places.csv.xz"),
          ["name", "admin1_code", "admin1_name", "admin2_name", "country", "population", "lon", "lat"])


def country_towns(data, count):
    """So many houses in the towns of all states, town by town, as lists of what HOUSE names. Each town of the address
    points stands there again and again, every time under the name, state and postal code of another place, and where that
    one lies.

    Its streets have the house numbers of others that are about as long. With the same ones in each copy, a number that one
    Main St lacks would be missing in thousands: of the numbers 500 above a house, 11 in 100 are in one of 32 other towns
    that have the street. There it would be 1 in 100, and so it is 10.
    """
    towns = collections.defaultdict(lambda: collections.defaultdict(list))
    for row in read(data / "address_points.csv.xz"):
        towns[row["city"], row["state"]][tuple(row[c] for c in NAME)].append(
            (int(row["number"]), row["number_suffix"], float(row["lon"]), float(row["lat"])))
    streets = sorted((sorted(houses) for town in towns.values() for houses in town.values()), key=len)
    places = {(row["place_name"], row["admin1_code"]): row for row in read(data / "postal_codes.csv.xz")
              if row["admin1_code"]}
    choose = random.Random(1)
    for place, town in zip(choose.sample(list(places.values()), len(places)), itertools.cycle(towns.values())):
        where = [place["place_name"], place["admin1_code"], place["postal_code"]]
        *_, west, south = next(iter(town.values()))[0]
        rows = []
        for name, houses in town.items():
            first, last = (bisect(streets, len(houses), key=len) for bisect in (bisect_left, bisect_right))
            others = streets[choose.randrange(max(first - 20, 0), min(last + 20, len(streets)))]
            rows += [[number, suffix, *name, *where, f"{float(place['lon']) + lon - west:.6f}",
                      f"{float(place['lat']) + lat - south:.6f}"]
                     for (*_, lon, lat), (number, suffix, *_) in zip(sorted(houses), others)]
        yield rows[:count]
        count -= len(rows)
        if count <= 0:
            return
    raise ValueError("there are not that many places")


def lines(houses):
    """The streets of a town's houses, as lists of what LINE names. Each leads from its first house over its last one to the
    next street, which it meets there."""
    streets = collections.defaultdict(list)
    for house in houses:
        streets[tuple(house[2:7])].append(house)
    for (name, own), (_, others) in itertools.pairwise(streets.items()):
        numbers = [int(house[0]) for house in own]
        low, high = min(numbers), max(numbers)
        points = ", ".join(" ".join(house[-2:]) for house in (own[0], own[-1], others[0]))
        yield [low | 1, high | 1, low + low % 2, high + high % 2, *name, *own[0][7:10], f"LINESTRING ({points})"]
