/** The requests about the program itself: its window, settings and services that concern no single game. */
import './core/app.js'
import './core/diagnostics.js'
import './core/network.js'
import './core/settings.js'
import './core/shell.js'
import './core/stats.js'
import './core/wallpaper.js'
import './core/window.js'
