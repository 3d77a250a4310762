import type { Worktree } from '@loomdesk/ipc/areas/worktree'
import { invoke } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'

const readings = new Map<string, SharedReading<Worktree[]>>()

/** The checkouts of a project. One that is locked is in use elsewhere, or put aside. */
export function worktreesOf(projectPath: string): SharedReading<Worktree[]> {
  const reading =
    readings.get(projectPath) ??
    new SharedReading({
      read: async () => (await invoke('worktree:list', { projectPath })).filter(({ isLocked }) => !isLocked),
      // Whoever changes something here reads them again.
      follow: () => () => {},
    })
  readings.set(projectPath, reading)
  return reading
}
