/** Calls a listener of the program. One that fails harms nobody else, also when it does so later. */
export function notify<Value>(
  listener: (value: Value) => unknown,
  value: Value,
  onFailure: (error: unknown) => void,
): void {
  const call = async () => listener(value)
  call().catch(onFailure)
}
