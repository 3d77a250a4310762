import { isLocalUrl } from '@loomdesk/engine-core/web'

type UrlVerdict = { allowed: true } | { allowed: false; reason: string }

/** Under these names, clouds give the machine's own keys to whoever asks. */
const METADATA_HOSTNAMES = new Set([
  'metadata',
  'metadata.google.internal',
  'metadata.goog',
  'metadata.azure.internal',
  'metadata.tencentyun.com',
  'instance-data',
  'instance-data.ec2.internal',
  '169.254.169.254',
  '100.100.100.200',
  'fd00:ec2::254',
])

/** Whether an agent may open an address. Names are not looked up. */
export function validateUrlSsrf(url: string, { allowLocalhost = true } = {}): UrlVerdict {
  const parsed = URL.parse(url)
  if (!parsed) return refuse(`"${url}" no es una URL válida`)
  const { protocol } = parsed
  if (protocol !== 'http:' && protocol !== 'https:') {
    return refuse(`Esquema "${protocol}" no permitido; solo http: y https:`)
  }
  // The final dot of a full name changes nothing about where it leads.
  const host = parsed.hostname.replace(/^\[|\]$/g, '').replace(/\.$/, '')
  if (host === '') return refuse(`"${url}" no tiene host`)
  if (METADATA_HOSTNAMES.has(host)) return refuse('El endpoint de metadatos de la nube está bloqueado')
  const isOpen = isLoopbackHostname(host) ? allowLocalhost : !isLocalUrl(parsed)
  return isOpen ? { allowed: true } : refuse(`"${host}" es una dirección privada o local y está bloqueada`)
}

function refuse(reason: string): UrlVerdict {
  return { allowed: false, reason }
}

function isLoopbackHostname(hostname: string): boolean {
  return hostname === 'localhost' || hostname === '::1' || /^127(\.\d{1,3}){3}$/.test(hostname)
}
