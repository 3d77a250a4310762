/** For the field that a person has just asked for. */
export function takeFocus(element: HTMLElement | null): void {
  element?.focus()
}
