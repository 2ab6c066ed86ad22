#!/bin/sh
# Stands for `bwrap` in a moment in which its user may start no more processes.
echo "bwrap: Can't fork for pid 1: Resource temporarily unavailable" >&2
exit 1
