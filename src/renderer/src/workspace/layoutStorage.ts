import { isRecord } from '@loomdesk/engine-shared/browser'
import { readStoredJson, writeStorage } from '../store/index.ts'

const LAYOUT_STORAGE_KEY = 'loomdesk.layout'
const LAYOUT_VERSION = 2

interface PersistedLayout {
  version: number
  /** What the panels of each group have stored. */
  panels?: Record<string, string>
  [setting: string]: unknown
}

/** How the person has arranged the window. The panels of an older version no longer fit, everything else does. */
export function readPersistedLayout(): PersistedLayout {
  const stored = readStoredJson(LAYOUT_STORAGE_KEY)
  const layout: Partial<PersistedLayout> = isRecord(stored) ? stored : {}
  if (layout.version === LAYOUT_VERSION) return layout as PersistedLayout
  const { panels: _, ...others } = layout
  return { ...others, version: LAYOUT_VERSION }
}

export function writePersistedLayout(patch: Partial<PersistedLayout>): void {
  writeStorage(LAYOUT_STORAGE_KEY, JSON.stringify({ ...readPersistedLayout(), ...patch }))
}

/** Where the resizable panels keep their sizes. */
export const layoutStorage = {
  getItem: (group: string): string | null => readPersistedLayout().panels?.[group] ?? null,
  setItem(group: string, sizes: string): void {
    writePersistedLayout({ panels: { ...readPersistedLayout().panels, [group]: sizes } })
  },
}
