import type { SessionLink } from '@loomdesk/ipc/areas/background'

const scheme = 'loomdesk://'
const sessionAddress = `${scheme}session/`

/** The link among the arguments of a launch, or null. It fails when there are several. */
export function sessionDeepLinkFromArgv(argv: readonly string[]): string | null {
  const links = argv.filter((argument) => argument.startsWith(scheme))
  if (links.length > 1) throw new Error('Multiple LoomDesk deep links are not accepted.')
  return links[0] ?? null
}

/**
 * Reads where a link leads: "loomdesk://session/<session>", with "?message=<message>" to one of its messages. Anybody can make
 * such a link, so all it does is to select what is there. It fails for any other.
 */
export function previewSessionDeepLink(raw: string, sessionExists: (sessionId: string) => boolean): SessionLink {
  if (!raw.startsWith(sessionAddress)) throw new Error('The link leads to no session.')
  const [path = '', query = ''] = raw.slice(sessionAddress.length).split('?')
  // Browsers add the slash.
  const sessionId = decodeURIComponent(path.replace(/\/$/, ''))
  if (!sessionExists(sessionId)) throw new Error('The link leads to a session that does not exist.')
  const messageId = new URLSearchParams(query).get('message')
  return messageId ? { sessionId, messageId } : { sessionId }
}
