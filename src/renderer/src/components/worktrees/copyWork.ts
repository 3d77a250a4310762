import type { UnmergedWork } from '@loomdesk/ipc/areas/worktree'
import { invoke } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'
import { followFolder } from '../changes/followFolder.ts'

const readings = new Map<string, SharedReading<UnmergedWork | null>>()

/** What a session has in its copy that is not merged. */
export function copyWorkOf(sessionId: string): SharedReading<UnmergedWork | null> {
  const reading =
    readings.get(sessionId) ??
    new SharedReading({
      read: () => invoke('worktree:findWork', { sessionId }),
      follow: (onChange) => followFolder(sessionId, onChange),
    })
  readings.set(sessionId, reading)
  return reading
}
