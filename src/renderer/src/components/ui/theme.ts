import { readStoredJson, writeStorage } from '../../store/storage.ts'
import { Store, useStore } from '../../store/store.ts'

type Theme = 'dark' | 'light'
export type ColorVision = 'default' | 'red-green' | 'blue-yellow'

interface Choice {
  theme: Theme | 'system'
  /** Which colours a person tells apart, and so which ones states have. */
  colorVision: ColorVision
}

export interface Appearance extends Choice {
  /** The one that is shown. */
  theme: Theme
  themeChoice: Choice['theme']
}

const systemTheme = matchMedia('(prefers-color-scheme: light)')

// Kept by the page itself, so that the first frame has its colours and each device its own.
const storageKey = 'loomdesk.appearance'
let chosen = readStoredJson(storageKey) as Partial<Choice> | undefined
export const appearanceStore = new Store(resolveAppearance())

/** Puts the colours on the page, those of the system until the person chooses. Called once, before anything is drawn. */
export function applyAppearance(): void {
  showAppearance()
  systemTheme.addEventListener('change', showAppearance)
}

/** Changes the colours at once, here and at the next start. */
export function setAppearance(change: Partial<Choice>): void {
  chosen = { ...chosen, ...change }
  writeStorage(storageKey, JSON.stringify(chosen))
  showAppearance()
}

function showAppearance(): void {
  const next = resolveAppearance()
  const { dataset } = document.documentElement
  dataset.theme = next.theme
  dataset.colorVision = next.colorVision
  appearanceStore.set(next)
}

function resolveAppearance(): Appearance {
  const { theme: themeChoice = 'system', colorVision = 'default' } = chosen ?? {}
  const theme = themeChoice === 'system' ? (systemTheme.matches ? 'light' : 'dark') : themeChoice
  return { theme, themeChoice, colorVision }
}

export const readAppearance = appearanceStore.getState

export function useTheme(): Appearance & { setAppearance: typeof setAppearance } {
  return { ...useStore(appearanceStore), setAppearance }
}
