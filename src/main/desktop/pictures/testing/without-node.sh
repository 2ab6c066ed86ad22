#!/bin/sh
# Stands for `bwrap` where Node has libraries of its own, which lie outside the sandbox.
case $* in *' /usr/bin/true') ;; *) exit 127 ;; esac
