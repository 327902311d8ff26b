/** A process of its own that writes the screens the X server knows, for a caller that waits. */

import { connectX11 } from './x11.js'

const x11 = await connectX11()
process.stdout.write(JSON.stringify((await x11?.workAreas()) ?? []))
x11?.close()
