/*
 * Reads and changes the list of categories that a working folder keeps in one JSON document. A
 * change takes the lock of that document, reads the list afresh, lets a plain function work out
 * the new list, writes it whole and then tells the owner through onChange. The checks for a
 * missing category or a taken name run inside that lock, on the very list that is about to be
 * replaced. The place in the stored array is the order that callers see, so no order number is
 * stored.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { hasErrorCode, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import type { ArtifactCategory } from '@loomdesk/ipc/areas/artifacts'
import { z } from 'zod'
import { lockDocument } from '../documents/index.ts'
import { failure } from './artifactError.ts'
import { readPackageFile } from './packageFolder.ts'

/** The categories of a folder, in the order of interfaces. */
const CategoriesFile = z.looseObject({
  version: z.literal(1),
  categorias: z.array(z.looseObject({ id: z.string().min(1), nombre: z.string() })),
})
/**
 * Loose objects keep the keys that the schema does not name, so a change writes them back instead
 * of dropping them.
 */
type CategoriesFile = z.infer<typeof CategoriesFile>
type StoredCategory = CategoriesFile['categorias'][number]

interface Needs {
  dataDir: string
  /** Finds where the artifacts of a working folder lie. */
  locateFolder(projectPath: string): string
  /**
   * Called once a change is written and the lock is released, and not when the change fails.
   */
  onChange(): void
}

/**
 * Keeps the categories of each working folder among its artifacts, where they travel with the repository. So a file that
 * cannot be read, such as one with a merge conflict, stays as it is: the changes fail.
 */
export class ArtifactCategoryStore {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async list(projectPath: string): Promise<ArtifactCategory[]> {
    const { categorias } = await readCategories(this.#locate(projectPath))
    return describe(categorias)
  }

  /**
   * Throws for a file that cannot be read, rather than answering that the category is missing.
   */
  async has(projectPath: string, categoryId: string): Promise<boolean> {
    const categories = await this.list(projectPath)
    return categories.some(({ id }) => id === categoryId)
  }

  async create(projectPath: string, name: string): Promise<ArtifactCategory[]> {
    return this.#change(projectPath, (categories) => {
      return [...categories, { id: randomUUID(), nombre: requireFreeName(categories, name) }]
    })
  }

  async rename(projectPath: string, categoryId: string, name: string): Promise<ArtifactCategory[]> {
    return this.#change(projectPath, (categories) => {
      requireCategory(categories, categoryId)
      // The category itself is left out of the comparison, so "Notes" can become "notes" without
      // clashing with its own old name.
      const others = categories.filter(({ id }) => id !== categoryId)
      const nombre = requireFreeName(others, name)
      return categories.map((category) => (category.id === categoryId ? { ...category, nombre } : category))
    })
  }

  /** Puts categories first. Those that are not named follow in the order that they had. */
  async reorder(projectPath: string, categoryIds: readonly string[]): Promise<ArtifactCategory[]> {
    return this.#change(projectPath, (categories) => {
      // The set drops repeated ids and keeps their first place: with a, b, c stored, the ids c, a,
      // c give c, a, b. An unknown id throws, and then nothing is written.
      const first = [...new Set(categoryIds)].map((id) => requireCategory(categories, id))
      // This compares by identity, which works because requireCategory returns the very objects of
      // the list.
      return [...first, ...categories.filter((category) => !first.includes(category))]
    })
  }

  /** Removes a category without artifacts. `ArtifactLibrary.deleteCategory` sees to these. */
  async remove(projectPath: string, categoryId: string): Promise<ArtifactCategory[]> {
    // An unknown id is no error here: the same list is written again.
    return this.#change(projectPath, (categories) => categories.filter(({ id }) => id !== categoryId))
  }

  async #change(
    projectPath: string,
    change: (categories: readonly StoredCategory[]) => StoredCategory[],
  ): Promise<ArtifactCategory[]> {
    const path = this.#locate(projectPath)
    const changed = await lockDocument(this.#needs.dataDir, path, async () => {
      // Read inside the lock. A list read earlier could lack what another change wrote during the
      // wait, and writing it back would undo that change.
      const stored = await readCategories(path)
      const categorias = change(stored.categorias)
      writeJsonAtomic(path, { ...stored, categorias }, 2, { preserveMode: true, sweepStaleTemporaries: false })
      return categorias
    })
    this.#needs.onChange()
    return describe(changed)
  }

  #locate(projectPath: string): string {
    return join(this.#needs.locateFolder(projectPath), 'categorias.json')
  }
}

function describe(categories: readonly StoredCategory[]): ArtifactCategory[] {
  return categories.map(({ id, nombre }, order) => ({ id, name: nombre, order }))
}

/**
 * A file that does not exist counts as an empty list, so the first change creates it. Broken JSON
 * or another shape throws, which stops a change before it can overwrite the file.
 */
async function readCategories(path: string): Promise<CategoriesFile> {
  try {
    const { content } = await readPackageFile(path)
    return CategoriesFile.parse(JSON.parse(content.toString()))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return { version: 1, categorias: [] }
    throw failure('io_error', `No se pudieron leer las categorías de "${path}"`, ['categories', { path }], error)
  }
}

function requireCategory(categories: readonly StoredCategory[], categoryId: string): StoredCategory {
  const category = categories.find(({ id }) => id === categoryId)
  if (category) return category
  throw missingCategory(categoryId)
}

export function missingCategory(categoryId: string, place = ''): Error {
  return failure('not_found', `No existe la categoría ${categoryId}${place}`, ['noCategory'])
}

/**
 * Returns the trimmed name, compared without regard to case: " Notes " is refused where "notes"
 * exists.
 */
function requireFreeName(categories: readonly StoredCategory[], wanted: string): string {
  const name = wanted.trim()
  if (name === '') throw failure('invalid_operation', 'La categoría necesita un nombre', ['categoryName'])
  const isTaken = categories.some(({ nombre }) => nombre.toLowerCase() === name.toLowerCase())
  if (isTaken) throw failure('already_exists', `Ya existe la categoría "${name}"`, ['categoryExists', { name }])
  return name
}
