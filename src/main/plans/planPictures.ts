import { hash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'

const REFERENCE = /^picture:([0-9a-f]{64})$/

/** Keeps each picture of a plan once, however many revisions show it. What is kept is its data address. */
export class PlanPictures {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Puts names in the place of the pictures, which are safe on the disk when this returns. */
  store(items: readonly PlanItem[]): readonly PlanItem[] {
    return mapImages(items, (image) => {
      if (!image.startsWith('data:')) return image
      const digest = hash('sha256', image)
      const path = join(this.#folder, digest)
      if (!existsSync(path)) writeFileAtomic(path, image, { mode: 0o600 })
      return `picture:${digest}`
    })
  }

  /** Leaves out pictures that are gone: without them, the rest of the plan is still of use. */
  load(items: readonly PlanItem[]): readonly PlanItem[] {
    return mapImages(items, (image) => {
      const [, digest] = REFERENCE.exec(image) ?? []
      if (digest === undefined) return image
      try {
        return readFileSync(join(this.#folder, digest), 'utf8')
      } catch (error) {
        if (!hasErrorCode(error, 'ENOENT')) throw error
        return []
      }
    })
  }

  /** Removes those that none of the revisions shows any more. */
  removeUnused(revisions: readonly { items: readonly PlanItem[] }[]): void {
    if (!existsSync(this.#folder)) return
    const used = new Set(revisions.flatMap(({ items }) => items.flatMap(({ images = [] }) => images)))
    for (const name of readdirSync(this.#folder)) {
      if (!used.has(`picture:${name}`)) rmSync(join(this.#folder, name), { force: true })
    }
  }
}

function mapImages(items: readonly PlanItem[], change: (image: string) => string | []): readonly PlanItem[] {
  if (!items.some(({ images }) => images)) return items
  return items.map((item) => (item.images ? { ...item, images: item.images.flatMap(change) } : item))
}
