import type { GitStatus } from '@loomdesk/ipc/areas/git'
import { invoke } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'
import { followFolder } from './followFolder.ts'

const readings = new Map<string, SharedReading<GitStatus | null>>()

/** The branch that a session works on, and how much has changed since its last commit. Null without a repository. */
export function gitStatusOf(sessionId: string): SharedReading<GitStatus | null> {
  const reading =
    readings.get(sessionId) ??
    new SharedReading({
      read: () => invoke('git:status', { sessionId }),
      follow: (onChange) => followFolder(sessionId, onChange),
    })
  readings.set(sessionId, reading)
  return reading
}
