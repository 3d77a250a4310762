export class TimeoutError extends Error {
  override name = 'TimeoutError'
  readonly timeoutMs: number

  constructor(message: string, timeoutMs: number) {
    super(message)
    this.timeoutMs = timeoutMs
  }
}

/** A timer that is set to more fires at once. */
export const LONGEST_DELAY_MS = 2 ** 31 - 1

/**
 * Gives an operation a time limit. Past it the result is a `TimeoutError`, but the operation itself goes on: end it
 * with a signal of its own.
 */
export async function withTimeout<T>(operation: Promise<T>, timeoutMs: number, message: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new TimeoutError(message, timeoutMs)), Math.min(timeoutMs, LONGEST_DELAY_MS))
  })
  try {
    return await Promise.race([operation, timeout])
  } finally {
    clearTimeout(timer)
  }
}
