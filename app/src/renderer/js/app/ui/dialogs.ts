/**
 * Every dialog that the pages can open, by its name in the facade. A dialog is a module beside this one that
 * exports a function of that name.
 */
import type { Dialogs } from '../context.js'

export const dialogs: Partial<Dialogs> = {}
