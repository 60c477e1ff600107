# Finds the libraries that modules link. Their Debian packages are listed in tools/packages.
set(THREADS_PREFER_PTHREAD_FLAG ON)
find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
if(BUILD_TESTING)
  find_package(GTest REQUIRED)
  find_package(EXPAT REQUIRED)
  pkg_check_modules(spandsp REQUIRED IMPORTED_TARGET spandsp)
endif()

# The peers of the benchmarks (tools/packages-measure). A benchmark whose peer is missing is left out.
find_library(HTTP_PARSER http_parser)
pkg_check_modules(curl QUIET IMPORTED_TARGET libcurl)
pkg_check_modules(AVFILTER QUIET IMPORTED_TARGET libavfilter libavutil)
find_package(EXPAT QUIET)
pkg_check_modules(ROCKSDB QUIET IMPORTED_TARGET rocksdb)
pkg_check_modules(GSTREAMER QUIET IMPORTED_TARGET gstreamer-1.0)
pkg_check_modules(GSTREAMER_APP QUIET IMPORTED_TARGET gstreamer-app-1.0)
pkg_check_modules(swresample QUIET IMPORTED_TARGET libswresample)

# Only the example camera-wall uses it.
pkg_check_modules(SDL2 QUIET IMPORTED_TARGET sdl2)

# What the library and its tests need.
find_package(absl REQUIRED)
find_package(Boost REQUIRED COMPONENTS serialization)
find_package(OpenSSL REQUIRED)
find_package(SQLite3 REQUIRED)
find_file(RAPIDXML rapidxml/rapidxml.hpp REQUIRED)
pkg_check_modules(hwy REQUIRED IMPORTED_TARGET libhwy)
pkg_check_modules(pangoft2 REQUIRED IMPORTED_TARGET pangoft2)
pkg_check_modules(avcodec REQUIRED IMPORTED_TARGET libavcodec libavutil)
pkg_check_modules(jpeg REQUIRED IMPORTED_TARGET libjpeg)
pkg_check_modules(mfx REQUIRED IMPORTED_TARGET libmfx)
pkg_check_modules(turbojpeg REQUIRED IMPORTED_TARGET libturbojpeg)
