#!/bin/sh
# Starts the browser without windows, which doesn't know two of the launcher's switches.
for switch do
  shift
  case $switch in
    --headless=*) ;;
    --app=*) set -- "$@" "${switch#--app=}" ;;
    *) set -- "$@" "$switch" ;;
  esac
done
exec /usr/lib/chromium/chromium-headless-shell --enable-features=NetworkServiceInProcess2 "$@"
