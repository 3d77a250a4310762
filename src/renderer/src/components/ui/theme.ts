import { readStoredJson, writeStorage } from '../../store/storage.ts'
import { Store, useStore } from '../../store/store.ts'

export type Theme = 'dark' | 'light'
export type ColorVision = 'default' | 'red-green' | 'blue-yellow'

export interface Appearance {
  theme: Theme
  /** Which colours a person tells apart, and so which ones states have. */
  colorVision: ColorVision
}

// Kept by the page itself, so that the first frame has its colours and each device its own.
const storageKey = 'loomdesk.appearance'
const appearance = new Store<Appearance>({
  theme: 'dark',
  colorVision: 'default',
  ...(readStoredJson(storageKey) as Partial<Appearance> | undefined),
})

/** Puts the colours on the page. Called once, before anything is drawn. */
export function applyAppearance(): void {
  const { dataset } = document.documentElement
  const { theme, colorVision } = appearance.getState()
  dataset.theme = theme
  dataset.colorVision = colorVision
}

/** Changes the colours at once, here and at the next start. */
export function setAppearance(change: Partial<Appearance>): void {
  const next = { ...appearance.getState(), ...change }
  writeStorage(storageKey, JSON.stringify(next))
  appearance.set(next)
  applyAppearance()
}

export const readAppearance = appearance.getState

export function useTheme(): Appearance & { setAppearance: typeof setAppearance } {
  return { ...useStore(appearance), setAppearance }
}
