// All families of parameter names side by side: a name or number that two of them have does not
// build.

#include <blocks/names/Calculation.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <blocks/names/Logic.h>
#include <blocks/names/Measurement.h>
#include <blocks/names/Transfer.h>
