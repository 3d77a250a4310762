const OCC_MAX_RETRIES = 5

/**
 * Decides on the current value and stores the decision. When others change the value in between, `update` answers
 * nothing, and all is done again with the new value. Answers nothing when there is no value or others kept changing it.
 */
export function withOccRetry<Value, Result>(
  load: () => Value | undefined,
  update: (value: Value) => Result | undefined,
): Result | undefined {
  for (let attempt = 1; attempt <= OCC_MAX_RETRIES; attempt++) {
    const value = load()
    if (value === undefined) return undefined
    const result = update(value)
    if (result !== undefined) return result
  }
  return undefined
}
