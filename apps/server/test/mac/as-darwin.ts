/** Loaded before the server, which then takes this machine for a Mac. */
Object.defineProperty(process, 'platform', { value: 'darwin' })
