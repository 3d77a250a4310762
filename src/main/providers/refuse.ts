import { localizedError } from '@loomdesk/ipc'
import type { ProviderRefusal } from '@loomdesk/ipc/areas/provider'

/** An error that the interface shows in the person's language, at the field that it is about. */
export function refuse(
  reason: ProviderRefusal,
  message: string,
  params?: Record<string, string>,
  cause?: unknown,
): Error {
  return localizedError(message, `providerRefusal.${reason}`, params, cause)
}
