/** Ends when people see what the page has drawn so far, so that long work can follow. */
export function nextPicture(): Promise<void> {
  // A hidden page draws none.
  return new Promise((resolve) => {
    if (document.hidden) setTimeout(resolve)
    else requestAnimationFrame(() => setTimeout(resolve))
  })
}
