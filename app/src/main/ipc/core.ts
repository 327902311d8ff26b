/** The requests about the program itself: application, window, settings, shell, network, diagnostics. */
import './core/app.js'
import './core/diagnostics.js'
import './core/network.js'
import './core/settings.js'
import './core/shell.js'
import './core/window.js'
