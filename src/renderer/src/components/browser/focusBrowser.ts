let pane: HTMLElement | null = null
let isAwaited = false

/** Lets the person go on in the page, or enter an address where there is none yet. */
export function focusBrowser(): void {
  isAwaited = pane === null
  focusIn('[data-autofocus]')
}

/** Puts the cursor into the page, even when the page has yet to load. */
export function focusPage(): void {
  focusIn('textarea')
}

/** For the element of the pane, which may still be on its way when the person wants to go there. */
export function holdBrowser(element: HTMLElement | null): void {
  pane = element
  if (element && isAwaited) focusBrowser()
}

/**
 * For the form of a question above the page. Whoever is in the browser can answer at once, and is back where they were then. It
 * interrupts nobody who writes elsewhere.
 */
export function leadToAnswer(form: HTMLFormElement | null): (() => void) | undefined {
  const before = document.activeElement?.closest<HTMLElement>('[data-browser] *')
  if (!form || !before) return undefined
  form.querySelector<HTMLElement>('input, [type=submit]')?.focus()
  return () => {
    if (form.contains(document.activeElement)) before.focus({ preventScroll: true })
  }
}

function focusIn(selector: string): void {
  pane?.querySelector<HTMLElement>(selector)?.focus({ preventScroll: true })
}
