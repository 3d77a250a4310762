import { localizedError } from '@loomdesk/ipc'
import type { SessionRecord } from './sessionRecord.ts'

/** Answers where the session's agent works, for callers that read or write files there. */
export function requireFolderHere({ environmentId, workspaceRoot }: SessionRecord): string {
  if (environmentId === 'local') return workspaceRoot
  const message = `This session works on another machine (${environmentId}), whose files cannot be reached from here.`
  throw localizedError(message, 'sessionRefusal.elsewhere', { machine: environmentId })
}
