/*
 * Adds up the total bytes of the entries; an empty list gives 0.
 */
import type { SessionStorageEntry } from '@loomdesk/ipc/areas/sessionStorage'

export function sumBytes(entries: readonly SessionStorageEntry[]): number {
  return entries.reduce((sum, { totalBytes }) => sum + totalBytes, 0)
}
