// The page always has this address, so that what it stores is there again after a restart. A name below `localhost` never
// leaves the machine and counts as secure. Only the window's own proxy answers to it.
export const pageHost = 'loomdesk.localhost'
export const pageOrigin = `http://${pageHost}`
export const pageUrl = `${pageOrigin}/`
