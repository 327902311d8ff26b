/** The requests about the game itself: instances, versions, loader, Java, and playing. */
import './icon.js'
import './instances.js'
import './java.js'
import './jobs.js'
import './loader.js'
import './play.js'
import './versions.js'
