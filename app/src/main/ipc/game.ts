/** The requests about the game itself: instances, versions, loader, Java, and playing. */
import './game/icon.js'
import './game/instances.js'
import './game/java.js'
import './game/jobs.js'
import './game/loader.js'
import './game/versions.js'

export { wire } from './game/play.js'
