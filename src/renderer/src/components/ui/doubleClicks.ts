/**
 * People double-click what needs one click. When the first half has already brought something else under the pointer, the
 * second is not meant for it.
 */
export function installDoubleClickGuard(page: Document = document): void {
  let pressed: Element | null = null
  page.addEventListener(
    'click',
    (event) => {
      if (event.detail > 1 && pressed && !pressed.isConnected) {
        event.preventDefault()
        event.stopImmediatePropagation()
      } else if (event.target instanceof Element) {
        // The icon in a button may change with each press.
        pressed = event.target.closest('button, a, label, input, [role]') ?? event.target
      }
    },
    true,
  )
}
