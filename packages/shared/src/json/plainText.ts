/** The text form of any value. Objects without one, such as those without a prototype, fail in `String`. */
export function plainText(value: unknown): string {
  try {
    return String(value)
  } catch {
    return '[object Object]'
  }
}
