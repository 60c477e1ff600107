// A library that loads, but does not export the function of a search engine.
#include <Ostrakit/SearchEngine.h>
