/** "Select all" marks the text that somebody reads, and never the labels of the window around it. */
export function installSelectAll(page: Document = document): void {
  page.addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, altKey, target } = event
    if (key.toLowerCase() !== 'a' || !(ctrlKey || metaKey) || altKey || event.defaultPrevented) return
    if (!(target instanceof Element) || target.closest('input, textarea, [contenteditable]')) return
    event.preventDefault()
    const text = target.closest('pre, article, [role=log]')
    if (text) page.getSelection()?.selectAllChildren(text)
  })
}
