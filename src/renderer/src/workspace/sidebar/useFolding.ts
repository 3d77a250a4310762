import { useState } from 'react'
import { readPersistedLayout, writePersistedLayout } from '../layoutStorage.ts'
import { projectKey } from './sidebarRows.ts'

/** Which groups and projects show what is in them. It is remembered on this device. */
export function useFolding() {
  const [folding, setFolding] = useState(readFolding)
  const set = (state: keyof Folding, key: string, isIn: boolean) => {
    setFolding((known) => ({ ...known, [state]: withKey(known[state], key, isIn) }))
    // Builds on the stored state, from which deleted projects and folders may have been removed meanwhile.
    const kept = readFolding()
    writeFolding({ ...kept, [state]: withKey(kept[state], key, isIn) })
  }
  return {
    /** The keys of groups, which are open at first. */
    closedGroups: folding.closed,
    /** The keys of projects, which are closed at first: whatever is open has to be read. */
    openProjects: folding.open,
    toggle(key: string) {
      const state = key.startsWith(projectKey('')) ? 'open' : 'closed'
      set(state, key, !folding[state].has(key))
    },
    openGroup(key: string) {
      if (folding.closed.has(key)) set('closed', key, false)
    },
    openProject(projectId: string) {
      const key = projectKey(projectId)
      if (!folding.open.has(key)) set('open', key, true)
    },
  }
}

/** For a group or project that is gone. */
export function forgetFolding(key: string): void {
  const { closed, open } = readFolding()
  writeFolding({ closed: withKey(closed, key, false), open: withKey(open, key, false) })
}

interface Folding {
  closed: ReadonlySet<string>
  open: ReadonlySet<string>
}

function readFolding(): Folding {
  const { closedGroups, openProjects } = readPersistedLayout()
  return {
    closed: new Set(closedGroups as string[] | undefined),
    open: new Set(openProjects as string[] | undefined),
  }
}

function writeFolding({ closed, open }: Folding): void {
  writePersistedLayout({ closedGroups: [...closed], openProjects: [...open] })
}

function withKey(keys: ReadonlySet<string>, key: string, isIn: boolean): Set<string> {
  const others = [...keys].filter((other) => other !== key)
  return new Set(isIn ? [...others, key] : others)
}
