"""The reference data as tables for the locators of bench/geocode. Alternate names of streets become rows."""
import csv, lzma

NAME = ["prefix_dir", "prefix_type", "name", "suffix_type", "suffix_dir"]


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
    write(folder / "points.csv", read(data / "address_points.csv.xz"),
          ["number", "number_suffix", *NAME, "city", "state", "zip", "lon", "lat"])
    write(folder / "postal_codes.csv", read(data / "postal_codes.csv.xz"),
          ["postal_code", "place_name", "admin1_code", "lon", "lat"])
    write(folder / "places.csv", read(data / "places.csv.xz"),
          ["name", "admin1_code", "admin1_name", "admin2_name", "country", "population", "lon", "lat"])
