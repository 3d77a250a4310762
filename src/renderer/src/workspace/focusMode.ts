import { useSyncExternalStore } from 'react'

/** Answers whether the page fills the screen now, or null when it cannot. */
export async function toggleDocumentFullscreen(page: Document): Promise<boolean | null> {
  if (page.fullscreenElement) {
    await page.exitFullscreen()
    return false
  }
  // Some phones have no such function at all.
  const request = page.documentElement.requestFullscreen as Element['requestFullscreen'] | undefined
  if (!request) return null
  await request.call(page.documentElement)
  return true
}

/** Whether only the work is on the screen. The Escape key ends it too. */
export function useIsFocusMode(): boolean {
  return useSyncExternalStore(subscribe, () => Boolean(document.fullscreenElement))
}

function subscribe(listener: () => void) {
  document.addEventListener('fullscreenchange', listener)
  return () => document.removeEventListener('fullscreenchange', listener)
}
