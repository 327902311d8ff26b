/** What a second start learns about the launcher that holds the lock, as an exit code of `tell-holder.ts`. */
export const ANSWERS = { told: 0, gone: 3, unreachable: 4 }
