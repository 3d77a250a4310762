/** Git keeps worktrees, branches and settings of one repository in common, so that only one may change them at a time. */
export class RepositoryQueue {
  /** The last work on each repository. */
  readonly #tails = new Map<string, Promise<unknown>>()

  /** Begins once all earlier work there has ended, however that was. */
  run<T>(repository: string | undefined, work: () => Promise<T>): Promise<T> {
    if (repository === undefined) return work()
    const result = (this.#tails.get(repository) ?? Promise.resolve()).then(work)
    const tail = result
      .catch(() => {})
      .finally(() => {
        if (this.#tails.get(repository) === tail) this.#tails.delete(repository)
      })
    this.#tails.set(repository, tail)
    return result
  }
}
