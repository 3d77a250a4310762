/** Calls a listener of the program. Its error, thrown or rejected, reaches `onFailure` alone. */
export function notify<Value>(
  listener: (value: Value) => unknown,
  value: Value,
  onFailure: (error: unknown) => void,
): void {
  const call = async () => listener(value)
  call().catch(onFailure)
}
