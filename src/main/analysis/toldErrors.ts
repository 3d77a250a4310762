import type { Diagnostic } from './analysisProtocol.ts'

const MAX_TOLD = 20

interface KnownError {
  error: Diagnostic
  isTold: boolean
}

export interface ErrorNote {
  text: string
  /** The agent has it. */
  confirm(): void
}

/** What is known of the errors in the files that the agents of a session have changed. Each one is told once. */
export class ToldErrors {
  readonly #files = new Map<string, KnownError[]>()

  /** Takes over what a file has now. Errors that it had before may have moved with its lines. */
  publish(file: string, errors: readonly Diagnostic[]): void {
    const before = [...(this.#files.get(file) ?? [])]
    const known = errors.map((error) => {
      const index = before.findIndex((old) => old.error.code === error.code && old.error.message === error.message)
      const [old] = index === -1 ? [] : before.splice(index, 1)
      return { error, isTold: old?.isTold ?? false }
    })
    if (known.length > 0) this.#files.set(file, known)
    else this.#files.delete(file)
  }

  /** Writes what nobody has heard yet of the files that the filter lets through. */
  write(mayTell: (file: string) => boolean, toPath: (file: string) => string): ErrorNote | undefined {
    const news = [...this.#files].flatMap(([file, known]) =>
      mayTell(file) ? known.filter(({ isTold }) => !isTold).map((entry) => ({ file, entry })) : [],
    )
    if (news.length === 0) return undefined
    const told = news.slice(0, MAX_TOLD)
    const lines = told.map(({ file, entry: { error } }) => {
      const place = error.line === undefined ? '' : `:${error.line + 1}:${(error.character ?? 0) + 1}`
      return `${toPath(file)}${place} - error TS${error.code}: ${error.message}`
    })
    if (news.length > lines.length) {
      lines.push(`... and ${news.length - lines.length} more. The tool workspace_lsp lists those of a file.`)
    }
    return {
      text: `[SYSTEM] The compiler finds errors in files that you have changed:\n${lines.join('\n')}`,
      confirm() {
        for (const { entry } of told) entry.isTold = true
      },
    }
  }
}
