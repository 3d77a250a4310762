import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { NavigationDecision } from '@loomdesk/desktop-shell'

/** The shell shows the page here, and serves nothing else here. */
const pageOrigin = 'http://loomdesk.localhost'

/** The window only ever shows the application's own page. Web links go to the default browser, the rest nowhere. */
export function decideNavigation(url: string, devServerUrl?: string, rendererFile?: string): NavigationDecision {
  if (isInternalUrl(url, devServerUrl, rendererFile)) return { action: 'allow' }
  if (/^https?:\/\//i.test(url)) return { action: 'deny', openExternal: true, url }
  return { action: 'deny', openExternal: false }
}

/**
 * The page's fixed origin counts like a development server's: every path of it is internal. `rendererFile` is for a
 * shell that opens the built page as a file; without it no file is internal.
 */
function isInternalUrl(url: string, devServerUrl?: string, rendererFile?: string): boolean {
  if (url.startsWith('file://')) return rendererFile !== undefined && filePathOf(url) === resolve(rendererFile)
  return isOnServer(url, pageOrigin) || (devServerUrl !== undefined && isOnServer(url, devServerUrl))
}

function isOnServer(url: string, serverUrl: string): boolean {
  const target = URL.parse(url)
  const server = URL.parse(serverUrl)
  // Not `origin`: a blob: address has the origin of the page that made it, and all unknown schemes share the one "null".
  return target !== null && server !== null && target.protocol === server.protocol && target.host === server.host
}

function filePathOf(url: string): string | undefined {
  try {
    return resolve(fileURLToPath(url))
  } catch {
    return undefined
  }
}
