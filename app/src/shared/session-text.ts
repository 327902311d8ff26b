/** Maximum length of a pasted game session. */
export const SESSION_CHARACTERS = 4096

export const SESSION_TOO_LONG = 'This is too long for a game session. Copy only the session itself.'
