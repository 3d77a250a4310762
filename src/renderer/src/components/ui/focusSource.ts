/** Marks on the page whether keyboard or pointer was used last, so that focus outlines show for keyboard users only. */
export function installFocusSourceTracking(page: Document = document): void {
  const { dataset } = page.documentElement
  if (dataset.focusSource) return
  dataset.focusSource = 'keyboard'
  // Captured, because the mark must be there before the press moves the focus.
  page.addEventListener('keydown', () => (dataset.focusSource = 'keyboard'), true)
  page.addEventListener('pointerdown', () => (dataset.focusSource = 'pointer'), true)
}
