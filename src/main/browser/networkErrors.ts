/*
 * Turns the browser's load errors into messages for people and tells by an error's text whether
 * the network was the cause. One table of names serves both directions: `loadFailure` looks its
 * reason up there and keeps the raw name in the message, and `isNetworkDisconnectError` searches
 * messages for those same names.
 */
import { formatError } from '@loomdesk/engine-shared'
import { localizedError, localizedText } from '@loomdesk/ipc'

/** How a load has failed, by the browser's name for it. */
const reasons: Record<string, string> = {
  ERR_INTERNET_DISCONNECTED: localizedText('Sin conexión a internet', 'browserFailure.offline'),
  ERR_NAME_NOT_RESOLVED: localizedText('No se pudo resolver la dirección del servidor', 'browserFailure.noSite'),
  ERR_CONNECTION_TIMED_OUT: localizedText('Tiempo de espera de conexión agotado', 'browserFailure.timeout'),
  ERR_CONNECTION_REFUSED: localizedText('Conexión rechazada por el servidor', 'browserFailure.refused'),
  ERR_CONNECTION_RESET: localizedText('La conexión se interrumpió', 'browserFailure.reset'),
  ERR_ADDRESS_UNREACHABLE: localizedText('Dirección de red no alcanzable', 'browserFailure.unreachable'),
}

/**
 * These are parts to search for, not whole messages. Spreading the keys makes each name added to
 * `reasons` count as a disconnection too.
 */
const disconnections = [
  ...Object.keys(reasons),
  'ERR_NETWORK_CHANGED',
  'Tiempo de espera agotado',
  'Sin conexión a internet',
  'ECONNREFUSED',
  'ENOTFOUND',
  'ETIMEDOUT',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
]

/** Takes the browser's error, such as "net::ERR_NAME_NOT_RESOLVED". */
export function loadFailure(error: string): Error {
  const name = error.replace(/^net::/, '')
  const reason = reasons[name]
  // "net::ERR_CONNECTION_RESET" gives the known reason followed by "(ERR_CONNECTION_RESET)", while
  // a name without an entry, such as ERR_NETWORK_CHANGED, stands alone after the colon.
  return reason === undefined
    ? localizedError(`La página no pudo cargarse: ${name}`, 'browserFailure.notLoaded', { reason: name })
    : new Error(`La página no pudo cargarse: ${reason} (${name})`)
}

/** Whether it may work some seconds later. */
export function isNetworkDisconnectError(error: unknown): boolean {
  const message = formatError(error)
  return disconnections.some((part) => message.includes(part))
}
