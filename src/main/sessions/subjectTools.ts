import type { AgentTool } from '@loomdesk/engine-shared'
import type { SessionToolFamily } from './sessionModule.ts'
import type { SessionServices } from './sessionServices.ts'

/** The tools that the application's subjects bring for each session. */
export class SubjectTools {
  readonly #modules: SessionServices['modules']
  readonly #families = new Map<string, readonly SessionToolFamily[]>()

  constructor({ modules }: Pick<SessionServices, 'modules'>) {
    this.#modules = modules
  }

  /** Throws when two subjects use the same name, since the agent could only call one of the tools. */
  list(sessionId: string): AgentTool[] {
    const tools = this.#listFamilies(sessionId).flatMap((family) => family.tools)
    const names = new Set<string>()
    for (const { name } of tools) {
      if (names.has(name)) throw new Error(`Session tool "${name}" is constructed more than once.`)
      names.add(name)
    }
    return tools
  }

  forget(sessionId: string): void {
    this.#families.delete(sessionId)
  }

  #listFamilies(sessionId: string): readonly SessionToolFamily[] {
    let families = this.#families.get(sessionId)
    if (!families) {
      families = this.#modules.flatMap((module) => module.tools?.(sessionId) ?? [])
      this.#families.set(sessionId, families)
    }
    return families
  }
}
