/*
 * Keeps the preview recipes of a project and its consent to the browser profile as separate config
 * entries under keys built from the project id. Reading gathers them into one object and turns a
 * recipe that fails to parse into an error entry, so the others stay usable. The single lookup
 * goes through that same reading and throws the stored error.
 */
import { formatError } from '@loomdesk/engine-shared'
import { setting } from '@loomdesk/ipc'
import {
  parsePreviewRecipe,
  type PreviewRecipe,
  type PreviewSettings,
  type PreviewSettingsInput,
} from '@loomdesk/ipc/areas/preview'
import { z } from 'zod'
import type { ConfigStore } from '../platform/index.ts'

/** How each project is started, and whether its previews may use the project's browser profile. */
export class PreviewSettingsStore {
  readonly #config: ConfigStore

  constructor(config: ConfigStore) {
    this.#config = config
  }

  read(projectId: string): PreviewSettings {
    const prefix = recipePrefix(projectId)
    // What follows the prefix is the recipe's name: `preview.recipes.p1.web` gives `web`.
    const names = this.#config.listKeys(prefix).map((key) => key.slice(prefix.length))
    return {
      projectId,
      authenticatedBrowser: this.#config.get(consentOf(projectId)),
      recipes: names.toSorted((a, b) => a.localeCompare(b)).map((name) => this.#readRecipe(projectId, name)),
    }
  }

  async update(input: PreviewSettingsInput): Promise<void> {
    const { projectId, action } = input
    if (action === 'authenticate') await this.#config.set(consentOf(projectId), input.enabled)
    if (action === 'delete') await this.#config.set(recipeOf(projectId, input.name), undefined)
    if (action === 'save') {
      // Parsing comes before the write, so a recipe that fails it throws and leaves the stored one
      // untouched.
      await this.#config.set(recipeOf(projectId, input.name), parsePreviewRecipe(input.recipe, input.name))
    }
  }

  delete(projectId: string): Promise<void> {
    const [recipes, consent] = [recipePrefix(projectId), consentOf(projectId).key]
    // The prefix ends in a dot, so deleting `p1` spares the recipes of `p10`; the consent key has
    // no such ending and is compared whole.
    return this.#config.removeKeys((key) => key === consent || key.startsWith(recipes))
  }

  getRecipe(projectId: string, name: string): PreviewRecipe {
    const found = this.read(projectId).recipes.find((recipe) => recipe.name === name)
    if (!found) throw new Error(`The project has no preview recipe "${name}". preview_list names those that it has.`)
    if ('error' in found) throw new Error(found.error)
    return found.recipe
  }

  #readRecipe(projectId: string, name: string): PreviewSettings['recipes'][number] {
    try {
      // The setting's schema lets through whatever is stored, so the recipe gets its shape checked
      // here.
      return { name, recipe: parsePreviewRecipe(this.#config.get(recipeOf(projectId, name)), name) }
    } catch (error) {
      return { name, error: formatError(error) }
    }
  }
}

function recipePrefix(projectId: string): string {
  return `preview.recipes.${projectId}.`
}

/** An organisation can impose it. It goes to no other computer, as its environment may hold secrets. */
function recipeOf(projectId: string, name: string) {
  return setting(`${recipePrefix(projectId)}${name}`, { schema: z.unknown(), travels: 'value' })
}

function consentOf(projectId: string) {
  return setting(`preview.authenticated.${projectId}`, { schema: z.boolean(), default: false, travels: 'value' })
}
