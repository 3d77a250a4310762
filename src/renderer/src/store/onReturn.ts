/** Calls back when the person comes from another program, where they may have changed files. Answers a function that ends it. */
export function onReturn(listener: () => void): () => void {
  window.addEventListener('focus', listener)
  return () => window.removeEventListener('focus', listener)
}
