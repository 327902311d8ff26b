/** For the `skip` of tests whose helpers only exist on Unix: returns the reason on any other system. */
export const unixOnly = (why: string): string | false => process.platform === 'win32' && why
