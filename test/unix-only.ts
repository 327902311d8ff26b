/** The `skip` of a test whose helpers exist on Unix only: says why, where the computer is no Unix. */
export const unixOnly = (why: string): string | false => process.platform === 'win32' && why
