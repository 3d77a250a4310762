import { LspDiagnosticsRegistry, readPosition } from '@loomdesk/engine-core/diagnostics'
import type { Diagnostic } from './analysisProtocol.ts'

const MAX_TOLD = 20

export interface ErrorNote {
  text: string
  /** Called once the agent has got the text. */
  confirm(): void
}

/** What is known of the errors in the files that the agents of a session have changed. Each one is told once. */
export class ToldErrors {
  readonly #registry = new LspDiagnosticsRegistry()
  /** The folders in which agents work. */
  readonly #folders = new Set<string>()
  /** The files by the addresses under which the registry knows them. */
  readonly #files = new Map<string, string>()

  /** Takes over what a file has now. Errors that it had before may have moved with its lines. */
  publish(folder: string, file: string, errors: readonly Diagnostic[]): void {
    // The file may lie outside of the folder, whose errors nobody is told.
    if (errors.length === 0 && ![...this.#files.values()].includes(file)) return
    const diagnostics = errors.map(({ line, character = 0, ...error }) => ({
      ...error,
      ...(line !== undefined && { range: { start: { line, character } } }),
    }))
    this.#folders.add(folder)
    const { uri } = this.#registry.publish(scopeOf(folder), file, diagnostics)
    this.#files.set(uri, file)
  }

  /** Writes what nobody has heard yet of the files that the filter lets through. */
  write(mayTell: (file: string) => boolean, toPath: (file: string) => string): ErrorNote | undefined {
    const news = [...this.#folders].flatMap((folder) =>
      this.#registry.query(scopeOf(folder)).flatMap((record) => {
        const file = this.#files.get(record.uri) ?? ''
        return record.state === 'pending' && mayTell(file) ? [{ folder, file, record }] : []
      }),
    )
    if (news.length === 0) return undefined
    const told = news.slice(0, MAX_TOLD)
    const lines = told.map(({ file, record }) => {
      const { line, character } = readPosition(record) ?? {}
      const place = line === undefined ? '' : `:${line + 1}:${(character ?? 0) + 1}`
      return `${toPath(file)}${place} - error TS${record.code}: ${record.message}`
    })
    if (news.length > lines.length) {
      lines.push(`... and ${news.length - lines.length} more. The tool workspace_lsp lists those of a file.`)
    }
    return {
      text: `[SYSTEM] The compiler finds errors in files that you have changed:\n${lines.join('\n')}`,
      confirm: () => {
        for (const { folder, record } of told) this.#registry.markDelivered(scopeOf(folder), [record.recordId])
      },
    }
  }
}

/** Names a folder as the registry does. Each session has a registry of its own. */
function scopeOf(workspacePath: string) {
  return { sessionId: 'own', workspacePath, serverId: 'typescript' }
}
