/** Waits until all of the work has settled. Answers the errors. */
export async function settleAll(work: readonly Promise<unknown>[]): Promise<unknown[]> {
  const results = await Promise.allSettled(work)
  return results.filter((result) => result.status === 'rejected').map(({ reason }) => reason)
}

/** Throws a single failure as it is, and several together under the message. */
export function throwFailures(failures: readonly unknown[], message: string): void {
  if (failures.length === 1) throw failures[0]
  if (failures.length > 1) throw new AggregateError(failures, message)
}
