#!/bin/sh -e
# What the tank needs in the pair's rack, beside the four modules that ./run furnishes.

qkrm-rack set 201 on              # nobody presses the pump's stop button, which opens

qkrm-rack plug 1.0 8Temp
qkrm-rack set 1002 45C            # the pump's bearing

qkrm-rack plug 1.1 8HartIn
qkrm-rack attach 1118 PT-1        # the pressure behind the pump,
qkrm-rack variable 1118 3 4.5 1137    # in bar
