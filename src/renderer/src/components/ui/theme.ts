import { useSyncExternalStore } from 'react'
import { readStoredJson, writeStorage } from '../../store/storage.ts'

export type Theme = 'dark' | 'light'
export type ColorVision = 'default' | 'red-green' | 'blue-yellow'

export interface Appearance {
  theme: Theme
  /** Which colours a person tells apart, and so which ones states have. */
  colorVision: ColorVision
}

// Kept by the page itself, so that the first frame has its colours and each device its own.
const storageKey = 'loomdesk.appearance'
const listeners = new Set<() => void>()
let appearance: Appearance = {
  theme: 'dark',
  colorVision: 'default',
  ...(readStoredJson(storageKey) as Partial<Appearance> | undefined),
}

/** Puts the colours on the page. Called once, before anything is drawn. */
export function applyAppearance(): void {
  const { dataset } = document.documentElement
  dataset.theme = appearance.theme
  dataset.colorVision = appearance.colorVision
}

/** Changes the colours at once, here and at the next start. */
export function setAppearance(change: Partial<Appearance>): void {
  appearance = { ...appearance, ...change }
  writeStorage(storageKey, JSON.stringify(appearance))
  applyAppearance()
  for (const listener of listeners) listener()
}

export function useTheme(): Appearance & { setAppearance: typeof setAppearance } {
  return { ...useSyncExternalStore(subscribe, () => appearance), setAppearance }
}

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
