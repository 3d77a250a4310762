/*
 * Joins the built-in model sources with the person's own from a JSON file, and marks which ones
 * are hidden. `list` builds that view and the lookups by id search it. Built-in sources are not
 * copied into the file; only their ids can appear there, among the hidden ones.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import type { ModelSource } from '@loomdesk/ipc/areas/ollama'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { BUILTIN_SOURCES, validateSourceHost } from './modelSources.ts'

/**
 * An unknown `search` value is read as 'none', so it does not make the file invalid, whereas an
 * own source without an id does.
 */
const SourcesFile = z.looseObject({
  /** The person's own sources. */
  sources: z.array(
    z.looseObject({
      id: z.string().min(1),
      name: z.string(),
      host: z.string(),
      search: z.enum(['none', 'huggingface']).catch('none'),
    }),
  ),
  /** The ids of hidden sources, built-in ones included. */
  hidden: z.array(z.string()),
})

/** The registries in which people look for models, those of their own in `ollama-sources.json`. */
export class OllamaSourceStore {
  readonly #file: StoredFile<z.output<typeof SourcesFile>>

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#file = new StoredFile(join(dataDir, 'ollama-sources.json'), {
      schema: SourcesFile,
      empty: { version: 1, sources: [], hidden: [] },
      onDamage: (damage) => log.error(damage, 'The list of model sources is damaged'),
    })
  }

  list(): ModelSource[] {
    const { sources, hidden } = this.#file.read()
    const own = sources.map(({ id, name, host, search }) => ({ id, name, host, search, builtin: false }))
    // Built-in sources come first, so `get` would find one of them before an own source with the
    // same id.
    return [...BUILTIN_SOURCES, ...own].map((source) => ({ ...source, hidden: hidden.includes(source.id) }))
  }

  get(id: string): ModelSource | undefined {
    return this.list().find((source) => source.id === id)
  }

  /** Adds a source, or edits the one that is named. */
  async save({ id, ...input }: Pick<ModelSource, 'name' | 'host' | 'search'> & { id?: string }): Promise<void> {
    validateSourceHost(input.host)
    const saved = { ...input, name: input.name.trim(), host: input.host.trim().toLowerCase() }
    // Checked before the file is changed, so an unknown or built-in id throws and nothing is
    // written. An edit lays the new values over the stored entry, which keeps its id and any
    // further keys.
    const edited = id === undefined ? undefined : this.#requireOwn(id)
    await this.#file.change((file) => ({
      ...file,
      sources: edited
        ? file.sources.map((source) => (source.id === id ? { ...source, ...saved } : source))
        : [...file.sources, { id: randomUUID(), ...saved }],
    }))
  }

  async setHidden(id: string, hidden: boolean): Promise<void> {
    if (!this.get(id)) throw unknownSource(id)
    await this.#file.change((file) => {
      // Taking the id out first keeps it from being listed twice when a hidden source is hidden
      // again.
      const others = file.hidden.filter((other) => other !== id)
      return { ...file, hidden: hidden ? [...others, id] : others }
    })
  }

  /**
   * Clears the id from `hidden` as well, so that no entry stays behind for a source that is gone.
   */
  async delete(id: string): Promise<void> {
    this.#requireOwn(id)
    await this.#file.change((file) => ({
      ...file,
      sources: file.sources.filter((source) => source.id !== id),
      hidden: file.hidden.filter((other) => other !== id),
    }))
  }

  #requireOwn(id: string): ModelSource {
    const source = this.get(id)
    if (!source) throw unknownSource(id)
    if (source.builtin) throw new Error(`"${source.name}" comes with the application. It can only be hidden.`)
    return source
  }
}

export function unknownSource(id: string): Error {
  return new Error(`There is no model source with id "${id}".`)
}
