import { localizedError } from '@loomdesk/ipc'
import { authBaseUrl } from '@loomdesk/ipc/areas/auth'

/** Where the account service inside the application "is": no network knows this name, only the `fetch` of `openAccount`. */
const LOCAL_SERVICE_URL = 'https://accounts.loomdesk.invalid'

export type AuthLocale = 'es' | 'en'

/** Whether no service outside is configured. */
export function usesLocalService(configured: string | undefined): boolean {
  return !configured?.trim()
}

export function resolveAuthBaseUrl(configured: string | undefined): string {
  return resolveAuthUrl(configured, authBaseUrl.key, LOCAL_SERVICE_URL)
}

/** People write an address with a slash at its end, or without. */
export function isSameService(one: string | undefined, other: string | undefined): boolean {
  return trimAddress(one) === trimAddress(other)
}

function trimAddress(configured = ''): string {
  return configured.trim().replace(/\/+$/, '')
}

/** A setting that is there but wrong is an error: the fallback would send passwords to somebody else. */
export function resolveAuthUrl(configured: string | undefined, key: string, fallback: string): string {
  if (!configured?.trim()) return fallback
  const url = trimAddress(configured)
  const protocol = URL.parse(url)?.protocol
  const refuse = (fault: string) =>
    localizedError(`${key} ${fault}: ${configured}`, 'accountFailure.address', { key, address: configured })
  if (!protocol) throw refuse('no es una URL válida')
  if (protocol !== 'http:' && protocol !== 'https:') throw refuse('debe ser una URL http(s)')
  return url
}

const emailPages = {
  en: { verify: '/account-verified', reset: '/reset-password' },
  es: { verify: '/es/cuenta-verificada', reset: '/es/reset-password' },
}

/** The service's own page that the link in a mail opens. */
export function authEmailPage(baseUrl: string, locale: AuthLocale | null, kind: 'verify' | 'reset'): string {
  return baseUrl + emailPages[locale ?? 'en'][kind]
}
