#!/bin/sh
# apart.sh PROJECT NODE COMMAND…
# Runs a command in /tmp/project, apart from this computer: of its users, their files, its programs at work and its
# networks nothing is within reach, and nothing that is written there stays.
set -eu
if [ -z "${APART:-}" ]; then
  user=
  [ "$(id -u)" = 0 ] || user='--user --map-root-user'
  exec env -i APART=1 PATH=/usr/sbin:/usr/bin:/sbin:/bin \
    unshare $user --net --mount --pid --fork --kill-child --mount-proc "$0" "$@"
fi

project=$1 node=$2
shift 2
# Opened before anything covers them: they may lie anywhere.
exec 3<"$project" 4<"$node"
ip link set lo up
mount -t tmpfs -o mode=1777 none /mnt
mkdir -m 755 /mnt/project /mnt/bin
mkdir -m 1777 /mnt/home /mnt/tmp
touch /mnt/bin/node
mount --no-canonicalize --bind /proc/self/fd/3 /mnt/project
mount -o remount,bind,ro /mnt/project
mount --no-canonicalize --bind /proc/self/fd/4 /mnt/bin/node
exec 3<&- 4<&-
mount --rbind /mnt /tmp
for folder in /root /home /run/user /var/tmp /usr/local /etc/claude-code /etc/codex /mnt; do
  [ ! -d "$folder" ] || mount -t tmpfs none "$folder"
done

cd /tmp/project
# Whoever isn't root outside can only give up the name.
read -r _ outside _ </proc/self/uid_map
nobody='setpriv --reuid=65534 --regid=65534 --clear-groups'
[ "$outside" = 0 ] || nobody='unshare --user --map-user=65534 --map-group=65534'
exec $nobody env -i HOME=/tmp/home TMPDIR=/tmp/tmp PATH=/tmp/bin:/usr/bin:/bin LANG=C.UTF-8 "$@"
