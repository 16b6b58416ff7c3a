#include "platform/scripts.hpp"

#include <stdexcept>
#include <utility>

namespace zelto::platform {
namespace {

constexpr std::string_view system_info = R"sh(
(. /etc/os-release; echo "System:  $PRETTY_NAME")
echo "Name:    $(uname -n)"
echo "Kernel:  $(uname -r)"
echo "Model:   $(cat /sys/class/dmi/id/sys_vendor /sys/class/dmi/id/product_name 2>/dev/null | tr '\n' ' ')"
awk '/^MemTotal/ { printf "Memory:  %.1f GB\n", $2 / 1048576 }' /proc/meminfo
awk '{ printf "Running: %d days, %d hours, %d minutes\n", $1 / 86400, $1 % 86400 / 3600, $1 % 3600 / 60 }' /proc/uptime
)sh";

constexpr std::string_view network_check = R"sh(
echo 'Addresses:'
ip -4 -brief address | grep -v '^lo '
echo 'Gateway:'
ip -4 route show default
echo "Address of $service_host:"
timeout 10 getent ahosts "$service_host" | awk '!seen[$1]++ { print $1 }' | grep . || echo 'none'
)sh";

constexpr std::string_view disk_health = "df -h -x tmpfs -x devtmpfs -x squashfs";

constexpr std::string_view top_processes = "ps -eo pid,pcpu,pmem,rss,comm --sort=-pcpu | head -n 16";

constexpr std::string_view flush_dns = R"sh(
resolvectl flush-caches 2>/dev/null && flushed=yes
nscd --invalidate=hosts 2>/dev/null && flushed=yes
if [ -z "$flushed" ]; then
  echo 'No DNS cache could be cleared.'
  exit 1
fi
echo 'DNS cache flushed.'
)sh";

constexpr std::string_view device_health = R"sh(
exec 2>/dev/null # complaints must not end up beside the object
text() {
  printf '"%s":"%s",' "$1" "$(printf %s "$2" | tr '\000-\037' ' ' | sed 's/[\\"]/\\&/g; s/  */ /g; s/^ //; s/ $//')"
}
number() {
  printf '"%s":%s,' "$1" "${2:-0}"
}
person() { # who sits there; the host of the sign-in screen runs as root
  if session=$([ "$(id -u)" = 0 ] && timeout 3 loginctl show-seat seat0 -P ActiveSession); then
    [ "$(loginctl show-session "$session" -P Class)" = user ] && loginctl show-session "$session" -P Name
  else
    id -un
  fi
}
gigabytes='{ printf "%.0f", $1 / 1048576 }'
disk=$(df -Pk / | tail -n 1)
boot=$(awk '$1 == "btime" { print $2 }' /proc/stat)

printf '{'
text name "${COMPUTERNAME:-$(uname -n)}"
text os "$(. /etc/os-release; printf %s "$PRETTY_NAME")"
text model "$(cat /sys/class/dmi/id/sys_vendor /sys/class/dmi/id/product_name || tr -d '\000' </proc/device-tree/model)"
text cpu "$(sed -n 's/^model name[^:]*://p' /proc/cpuinfo | head -n 1)"
number ram_gb "$(awk '$1 == "MemTotal:" { print $2 }' /proc/meminfo | awk "$gigabytes")"
number disk_free_gb "$(echo "$disk" | awk '{ print $4 }' | awk "$gigabytes")"
number disk_total_gb "$(echo "$disk" | awk '{ print $2 }' | awk "$gigabytes")"
text user "$(person)"
text last_boot "$([ -n "$boot" ] && date -d "@$boot" '+%Y-%m-%d %H:%M')"
if [ -e /run/reboot-required ]; then pending=true; else pending=false; fi
printf '"pending_reboot":%s}' $pending
)sh";

// What counts is when a process began, since its number may be another's by now. One that ended and that nobody asked
// for its result has the state Z. The helper is known by its file: the system cuts names at 15 bytes.
constexpr std::string_view update_installer = R"sh(
began() {
  stat=$(cat "/proc/$1/stat") || return
  set -- ${stat##*) }
  [ "$1" = Z ] || echo "${20}"
}
is_running() {
  [ -n "$application" ] && [ "$(began "$ZELTO_UPDATE_PID")" = "$application" ]
}
log() {
  echo "$1 $(date +%s%3N)" >>"$ZELTO_UPDATE_LOG"
}

application=$(began "$ZELTO_UPDATE_PID")
checks=0
while [ $checks -lt 40 ] && is_running; do
  sleep 0.25
  checks=$((checks + 1))
done
is_running && kill -KILL "$ZELTO_UPDATE_PID"

helper=${ZELTO_UPDATE_APP%/*}/zelto-remote-helper
find /proc/[0-9]*/exe -printf '%h %l\n' | while read -r process program; do
  case $program in
    "$helper" | "$helper (deleted)") kill -KILL "${process#/proc/}" ;;
  esac
done
sleep 1

log 'installer started'
"$ZELTO_UPDATE_FILE" /S
log "installer exit $?"
rm -f "$ZELTO_UPDATE_FILE" # or each release would stay on the disk
cd "$ZELTO_UPDATE_FOLDER"
called=$0 # perhaps a link, which leads to the new release wherever that is
[ -x "$called" ] || called=$ZELTO_UPDATE_APP
[ -x "$called" ] && log 'app started'
exec "$called" "$@"
)sh";

}  // namespace

CommandLine shell_command(std::string script) {
  return {"/bin/sh", "-c", std::move(script)};
}

std::string diagnostic_script(std::string_view id, std::string_view service_host) {
  if (id == "system_info") return std::string(system_info);
  if (id == "network_check") return std::string("service_host=").append(service_host).append(network_check);
  if (id == "disk_health") return std::string(disk_health);
  if (id == "top_processes") return std::string(top_processes);
  if (id == "flush_dns") return std::string(flush_dns);
  throw std::invalid_argument("no such diagnostic script");
}

std::string update_installer_script() {
  return std::string(update_installer);
}

std::string device_health_script() {
  return std::string(device_health);
}

}  // namespace zelto::platform
