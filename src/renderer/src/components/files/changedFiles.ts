import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { invoke } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'
import { followFolder } from '../changes/followFolder.ts'

const readings = new Map<string, SharedReading<readonly ChangedFile[]>>()

/** The files that differ from the last commit. There are none without a repository. */
export function changedFilesOf(sessionId: string): SharedReading<readonly ChangedFile[]> {
  const reading =
    readings.get(sessionId) ??
    new SharedReading<readonly ChangedFile[]>({
      read: () => invoke('git:changes', { sessionId }).catch(() => []),
      follow: (onChange) => followFolder(sessionId, onChange),
    })
  readings.set(sessionId, reading)
  return reading
}
