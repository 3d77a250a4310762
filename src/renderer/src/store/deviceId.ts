import { newId } from './newId.ts'

const storageKey = 'loomdesk.device'

let deviceId: string | undefined

/** Tells this browser profile, or this installation, from all others. Without storage it lasts as long as the page. */
export function getRendererDeviceId(): string {
  deviceId ??= readStorage(storageKey)?.trim()
  if (!deviceId) {
    deviceId = newId()
    writeStorage(storageKey, deviceId)
  }
  return deviceId
}

/** Storage is a convenience: a page that may not use it works without. */
export function readStorage(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Null removes the entry. */
export function writeStorage(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
  } catch {
    // Full, or not allowed.
  }
}
