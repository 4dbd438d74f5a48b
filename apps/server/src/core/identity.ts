/** The one person at this computer. */
export const DEFAULT_OWNER = 'local-user'

/** The agent that every owner has and can't delete. */
export const DEFAULT_AGENT = 'default'
