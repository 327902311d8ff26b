/** Answers with the name of what draws the page, because asking for it can stop a thread for a tenth of a second. */
const context = new OffscreenCanvas(1, 1).getContext('webgl')
const names = context?.getExtension('WEBGL_debug_renderer_info')
postMessage(context ? String(context.getParameter(names?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER)) : '')
