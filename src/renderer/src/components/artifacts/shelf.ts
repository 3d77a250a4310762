/*
 * Turns artifacts, documents and kept deliverables into the flat rows of a foldable list.
 * listShelfItems first brings artifacts and documents into one shape with a group id, then
 * listShelfRows puts them under group rows, while listKeptRows builds the same kind of rows for
 * deliverables on its own. All of it is pure: nothing is sorted, and the caller owns the set of
 * folded keys.
 */
import type { ArtifactCategory, ArtifactScope, FolderArtifact } from '@loomdesk/ipc/areas/artifacts'
import type { SessionDeliverable } from '@loomdesk/ipc/areas/deliverables'
import type { DocumentEntry } from '@loomdesk/ipc/areas/documents'
import { temporaryFile } from '../../../../shared/documents/temporaryFile.ts'

export type ShelvedArtifact = FolderArtifact & { openAs: ArtifactScope }

/** "" without a category. */
export const TEMPORARY_GROUP = 'temporary'
/** What tools have kept for a session. It stays there. */
export const KEPT_GROUP = 'kept'

/**
 * The "never" fields let a check of artifact or document narrow an item to one of the two.
 */
export type ShelfItem = { key: string; name: string; group: string; modifiedAt: string } & (
  | { artifact: ShelvedArtifact; document?: never }
  | { document: DocumentEntry; artifact?: never }
)

/**
 * parentKey is the key of the group row above. A row without it stands at the top level.
 */
export type ShelfRow =
  | { key: string; item: ShelfItem; parentKey?: string }
  | { key: string; deliverable: SessionDeliverable; parentKey: string; item?: never }
  | GroupRow

export interface GroupRow {
  key: string
  group: string
  category?: ArtifactCategory
  count: number
  isOpen: boolean
  item?: never
}

interface Shelf {
  artifacts: readonly ShelvedArtifact[]
  documents: readonly DocumentEntry[]
  categories: readonly ArtifactCategory[]
  /** The categories of documents, by their paths. */
  filed: Readonly<Record<string, string>>
}

export function listShelfItems({ artifacts, documents, categories, filed }: Shelf): ShelfItem[] {
  // A category may have been deleted, or belong to another folder.
  const groupOf = (id: string | null | undefined) => (categories.some((category) => category.id === id) ? id! : '')
  // Being temporary wins over a filed category. The "doc:" prefix sets the keys of documents apart
  // from artifact ids.
  return [
    ...artifacts.map((artifact) => ({
      key: artifact.id,
      name: artifact.title,
      group: groupOf(artifact.categoryId),
      modifiedAt: artifact.modifiedAt,
      artifact,
    })),
    ...documents.map((document) => ({
      key: `doc:${document.path}`,
      name: document.name,
      group: temporaryFile(document.path) ? TEMPORARY_GROUP : groupOf(filed[document.path]),
      modifiedAt: document.modifiedAt,
      document,
    })),
  ]
}

/** The lines from top to bottom. Groups only show where there is more than one. */
export function listShelfRows(
  items: readonly ShelfItem[],
  categories: readonly ArtifactCategory[],
  folded: ReadonlySet<string>,
): ShelfRow[] {
  const inGroup = (group: string) => items.filter((item) => item.group === group)
  const groups = [
    ...categories.map((category) => ({ group: category.id, category })),
    // Without a group for the rest, nothing could be dragged out of its category.
    ...(categories.length > 0 || inGroup('').length > 0 ? [{ group: '' }] : []),
    ...(inGroup(TEMPORARY_GROUP).length > 0 ? [{ group: TEMPORARY_GROUP }] : []),
  ]
  // With no categories and only ungrouped items, the rows come without a heading. A single
  // temporary file among them makes two groups, and then both headings show.
  if (groups.length === 1 && groups[0]!.group === '') return items.map((item) => ({ key: item.key, item }))
  return groups.flatMap(({ group, ...rest }) => {
    // The folded set holds these prefixed keys, such as "group:temporary", not bare group ids.
    const key = `group:${group}`
    const members = inGroup(group)
    const isOpen = !folded.has(key)
    // The count covers all members, also while the group is folded and their rows are left out.
    return [
      { key, group, count: members.length, isOpen, ...rest },
      ...(isOpen ? members.map((item) => ({ key: item.key, item, parentKey: key })) : []),
    ]
  })
}

/**
 * Unlike a category, which shows even when empty, this group vanishes when nothing was kept.
 */
export function listKeptRows(deliverables: readonly SessionDeliverable[], folded: ReadonlySet<string>): ShelfRow[] {
  if (deliverables.length === 0) return []
  const key = `group:${KEPT_GROUP}`
  const isOpen = !folded.has(key)
  const rows = deliverables.map((deliverable) => ({ key: deliverable.artifactId, deliverable, parentKey: key }))
  return [{ key, group: KEPT_GROUP, count: deliverables.length, isOpen }, ...(isOpen ? rows : [])]
}
