import { useState } from 'react'
import { readPersistedLayout, writePersistedLayout } from '../layoutStorage.ts'
import { projectKey } from './sidebarRows.ts'

/** Which groups and projects show what is in them. It is remembered on this device. */
export function useFolding() {
  const [folding, setFolding] = useState(() => {
    const { closedGroups, openProjects } = readPersistedLayout()
    return {
      closed: new Set(closedGroups as string[] | undefined),
      open: new Set(openProjects as string[] | undefined),
    }
  })
  const set = (next: typeof folding) => {
    setFolding(next)
    writePersistedLayout({ closedGroups: [...next.closed], openProjects: [...next.open] })
  }
  return {
    /** The keys of groups, which are open at first. */
    closedGroups: folding.closed,
    /** The keys of projects, which are closed at first: whatever is open has to be read. */
    openProjects: folding.open,
    toggle(key: string) {
      const { closed, open } = folding
      if (key.startsWith(projectKey(''))) set({ closed, open: toggled(open, key) })
      else set({ closed: toggled(closed, key), open })
    },
    openProject(projectId: string) {
      const key = projectKey(projectId)
      if (!folding.open.has(key)) set({ ...folding, open: toggled(folding.open, key) })
    },
  }
}

function toggled(keys: ReadonlySet<string>, key: string): Set<string> {
  const next = new Set(keys)
  if (!next.delete(key)) next.add(key)
  return next
}
