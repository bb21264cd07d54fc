# Installs the Debian packages of packages.txt that are missing. Sourced from the project's folder.
packages=$(grep -v '^#' packages.txt)
# dpkg-query fails when it does not know one of them, and that is what is asked.
installed=$(dpkg-query -W -f '${Package} ${Status}\n' $packages 2>/dev/null || true)
missing=$(awk '/ install ok installed$/ {print $1}' <<<"$installed" | sort |
  comm -13 - <(sort <<<"$packages"))
if [ -n "$missing" ]; then
  as_root=$([ "$(id -u)" = 0 ] || echo sudo)
  $as_root apt-get update -q >&2
  $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -q $missing >&2
fi
