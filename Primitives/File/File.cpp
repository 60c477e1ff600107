#include "Primitives/File/FileHelpers.h"
