/** Settings with which the application asks nobody outside of this machine. */
export const OFFLINE = { 'models.catalogUrl': 'http://127.0.0.1:1' }
