/*
 * Keeps an ordered list of models in a JSON file and answers every call with the whole list.
 * Changes are functions from the old list to the new one, and all of them go through `#change`. A
 * missing file marks the first use, and the curated examples then stand in for the old list.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import type { OllamaCatalogEntry } from '@loomdesk/ipc/areas/ollama'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { CURATED_MODELS } from './curatedModels.ts'

const CatalogFile = z.looseObject({
  models: z.array(
    z.looseObject({ name: z.string().min(1), description: z.string().optional(), sizeLabel: z.string().optional() }),
  ),
})
type StoredModel = z.output<typeof CatalogFile>['models'][number]

/**
 * The models that a person keeps at hand, in `ollama-catalog.json`. It begins with some examples, and belongs to the person
 * from then on, also when it is empty.
 */
export class OllamaCatalogStore {
  readonly #path: string
  readonly #file: StoredFile<z.output<typeof CatalogFile>>

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#path = join(dataDir, 'ollama-catalog.json')
    this.#file = new StoredFile(this.#path, {
      schema: CatalogFile,
      empty: { version: 1, models: [] },
      onDamage: (damage) => log.error(damage, 'The catalogue of local models is damaged'),
    })
  }

  /**
   * An existing file with no models gives an empty list. Only a missing one takes the detour
   * through `#change`, which brings in the examples.
   */
  async list(): Promise<OllamaCatalogEntry[]> {
    return existsSync(this.#path) ? this.#file.read().models.map(describe) : this.#change((models) => models)
  }

  async add(entry: Pick<OllamaCatalogEntry, 'name' | 'description' | 'sizeLabel'>): Promise<OllamaCatalogEntry[]> {
    const name = entry.name.trim()
    if (name === '') throw new Error('A model of the catalogue needs a name.')
    const description = entry.description?.trim() || undefined
    const sizeLabel = entry.sizeLabel?.trim() || undefined
    // Blank texts have become undefined and their keys are left out. A known name keeps its place
    // but its entry is replaced whole, so a description that is not given again is gone.
    const added = { name, ...(description && { description }), ...(sizeLabel && { sizeLabel }) }
    return this.#change((models) =>
      models.some((model) => model.name === name)
        ? models.map((model) => (model.name === name ? added : model))
        : [...models, added],
    )
  }

  remove(name: string): Promise<OllamaCatalogEntry[]> {
    return this.#change((models) => models.filter((model) => model.name !== name))
  }

  /** Puts models first. Those that are not named follow in their earlier order. */
  reorder(names: readonly string[]): Promise<OllamaCatalogEntry[]> {
    return this.#change((models) => {
      // With models a, b, c and names c, x, c, the set drops the second c and the unknown x adds
      // nothing, which gives c, a, b. `includes` below compares objects, which works because
      // `first` holds the very entries of `models`.
      const first = [...new Set(names)].flatMap((name) => models.find((model) => model.name === name) ?? [])
      return [...first, ...models.filter((model) => !first.includes(model))]
    })
  }

  async #change(change: (models: StoredModel[]) => StoredModel[]): Promise<OllamaCatalogEntry[]> {
    const { models } = await this.#file.change((file) => {
      const examples = CURATED_MODELS.map(({ name, description, sizeLabel }) => ({ name, description, sizeLabel }))
      // Starting from the examples here means that a first `remove` drops one example and keeps
      // the others.
      return { ...file, models: change(existsSync(this.#path) ? file.models : examples) }
    })
    return models.map(describe)
  }
}

function describe({ name, description, sizeLabel }: StoredModel): OllamaCatalogEntry {
  return { name, source: 'saved', description, sizeLabel }
}
