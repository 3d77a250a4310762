import { formatError } from '@loomdesk/engine-shared'

/** By the browser's name for it, how a load has failed. */
const reasons: Record<string, string> = {
  ERR_INTERNET_DISCONNECTED: 'Sin conexión a internet',
  ERR_NAME_NOT_RESOLVED: 'No se pudo resolver la dirección del servidor',
  ERR_CONNECTION_TIMED_OUT: 'Tiempo de espera de conexión agotado',
  ERR_CONNECTION_REFUSED: 'Conexión rechazada por el servidor',
  ERR_CONNECTION_RESET: 'La conexión se interrumpió',
  ERR_ADDRESS_UNREACHABLE: 'Dirección de red no alcanzable',
}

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
export function describeNetworkError(error: string): string {
  const name = error.replace(/^net::/, '')
  const reason = reasons[name]
  return reason ? `${reason} (${name})` : name
}

/** Whether it may work some seconds later. */
export function isNetworkDisconnectError(error: unknown): boolean {
  const message = formatError(error)
  return disconnections.some((part) => message.includes(part))
}
