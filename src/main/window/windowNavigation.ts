import type { NavigationDecision } from '@loomdesk/desktop-shell'

// The built page and that of a development server both have this address. The shell opens neither as a file nor at the
// server's own address, so these belong to the window as little as any other file or server.
const pageOrigin = 'http://loomdesk.localhost'

/** The window only ever shows the application's own page. Web links go to the default browser, the rest nowhere. */
export function decideNavigation(url: string): NavigationDecision {
  if (isInternalUrl(url)) return { action: 'allow' }
  if (/^https?:\/\//i.test(url)) return { action: 'deny', openExternal: true, url }
  return { action: 'deny', openExternal: false }
}

function isInternalUrl(url: string): boolean {
  const target = URL.parse(url)
  // Its `origin` would do for the page, but a blob: address has the origin of the page that made it.
  return target !== null && `${target.protocol}//${target.host}` === pageOrigin
}
