/** Helper process that prints the screens that the X server reports. Separate, because its caller blocks. */

import { connectX11 } from './x11.js'

const x11 = await connectX11()
process.stdout.write(JSON.stringify((await x11?.workAreas()) ?? []))
x11?.close()
