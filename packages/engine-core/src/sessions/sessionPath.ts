import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { assertSafeSessionId, findRootSession, resolveSafePath } from '@loomdesk/engine-shared'

/**
 * The folder of a session, or a file in it. Delegated agents keep their files with their chat. Throws a `SafePathError` for an
 * id or a link that leads out of the folder of the sessions.
 */
export function resolveSessionPath(sessionsDir: string, sessionId: string, ...names: readonly string[]): string {
  const root = resolve(sessionsDir)
  mkdirSync(root, { recursive: true, mode: 0o700 })
  return resolveSafePath(root, [findRootSession(assertSafeSessionId(sessionId)), ...names])
}
