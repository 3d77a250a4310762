import { newId } from './newId.ts'
import { readStorage, writeStorage } from './storage.ts'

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
