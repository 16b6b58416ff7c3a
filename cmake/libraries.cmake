# Everything that comes from outside, found once. Rooms name what they use: `zelto_room(net LIBRARIES CURL::libcurl)`.
find_package(Threads REQUIRED)
find_package(Boost 1.81 CONFIG REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(CURL REQUIRED)
find_package(fmt REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(PkgConfig REQUIRED)

# `zelto_system_library(sodium libsodium)` gives the target `system::sodium`.
function(zelto_system_library name)
  pkg_check_modules(${name} REQUIRED IMPORTED_TARGET GLOBAL ${ARGN})
  add_library(system::${name} ALIAS PkgConfig::${name})
endfunction()

zelto_system_library(sodium libsodium)
zelto_system_library(srtp libsrtp2)
zelto_system_library(usrsctp usrsctp)
zelto_system_library(openh264 openh264)
zelto_system_library(png libpng)
zelto_system_library(xcb xcb xcb-randr xcb-shm xcb-xtest xcb-xfixes xcb-damage xcb-composite xcb-render xcb-shape xcb-xinput
                     xcb-xkb)
zelto_system_library(cairo cairo cairo-xcb)
zelto_system_library(xkbcommon xkbcommon xkbcommon-x11)
zelto_system_library(systemd libsystemd)
zelto_system_library(pulse libpulse)
