import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { withoutLooseEdges } from './diagram.ts'
import {
  FLOWBOARD_FIELDS,
  type FlowboardField,
  type FlowboardItem,
  type FlowboardKind,
  hasSameValue,
  indexItems,
  takeField,
} from './itemFields.ts'

interface Versions {
  /** What both have begun with. */
  base: FlowboardDiagram
  mine: FlowboardDiagram
  theirs: FlowboardDiagram
  /** Whose change counts where both have changed the same. */
  prefer?: 'mine' | 'theirs'
}

/** Where both have changed the same. Without fields, one has deleted what the other works on. */
export interface FlowboardConflict {
  kind: FlowboardKind
  id: string
  fields: readonly FlowboardField[]
}

/**
 * Joins two changes of one diagram, field by field, so that neither side loses its work. It also takes back a single step of
 * several: with the diagram after it as the base, the one before it as mine, and the latest as theirs.
 */
export function joinDiagrams(versions: Versions): { diagram: FlowboardDiagram; conflicts: FlowboardConflict[] } {
  const { mine, theirs } = versions
  const nodes = joinItems('nodes', versions, {
    mine: findLinkedNodes(versions, mine),
    theirs: findLinkedNodes(versions, theirs),
  })
  const edges = joinItems('edges', versions)
  const viewport = mine.viewport ?? theirs.viewport
  return {
    diagram: withoutLooseEdges({ nodes: nodes.items, edges: edges.items, ...(viewport && { viewport }) }),
    conflicts: [...nodes.conflicts, ...edges.conflicts],
  }
}

/** The boxes at the ends of lines that this side has drawn or changed. It needs them, even if it has not touched them. */
function findLinkedNodes({ base }: Versions, side: FlowboardDiagram): Set<string> {
  const known = indexItems(base, 'edges')
  const edges = side.edges.filter((edge) => isChanged('edges', known.get(edge.id), edge))
  return new Set(edges.flatMap(({ source, target }) => [source, target]))
}

const NONE: ReadonlySet<string> = new Set()

function joinItems<Kind extends FlowboardKind>(
  kind: Kind,
  { base, mine, theirs, prefer = 'mine' }: Versions,
  needed = { mine: NONE, theirs: NONE },
): { items: FlowboardItem<Kind>[]; conflicts: FlowboardConflict[] } {
  const [old, own, other] = [indexItems(base, kind), indexItems(mine, kind), indexItems(theirs, kind)]
  const conflicts: FlowboardConflict[] = []

  const join = (id: string): FlowboardItem<Kind> | undefined => {
    const [before, first, second] = [old.get(id), own.get(id), other.get(id)]
    if (first && second) {
      const joined = joinFields(kind, before, first, second, prefer)
      if (joined.fields.length > 0) conflicts.push({ kind, id, fields: joined.fields })
      return joined.item
    }
    const [left, side] = first ? [first, 'mine' as const] : [second, 'theirs' as const]
    if (!before || !left) return left
    // The other side has deleted the item, which is fine unless this side has changed or needs it.
    if (!isChanged(kind, before, left) && !needed[side].has(id)) return undefined
    conflicts.push({ kind, id, fields: [] })
    return prefer === side ? left : undefined
  }

  const items = orderIds([...old.keys()], [...own.keys()], [...other.keys()]).map(join)
  return { items: items.filter((item) => item !== undefined), conflicts }
}

function joinFields<Kind extends FlowboardKind>(
  kind: Kind,
  before: FlowboardItem<Kind> | undefined,
  mine: FlowboardItem<Kind>,
  theirs: FlowboardItem<Kind>,
  prefer: 'mine' | 'theirs',
): { item: FlowboardItem<Kind>; fields: FlowboardField[] } {
  const conflicts: FlowboardField[] = []
  let item = theirs
  for (const fields of groupFields(kind)) {
    const differs = (a: FlowboardItem<Kind> | undefined, b: FlowboardItem<Kind>) =>
      !a || fields.some((field) => !hasSameValue(a, b, field))
    if (!differs(mine, theirs) || !differs(before, mine)) continue
    const isConflict = differs(before, theirs)
    if (isConflict) conflicts.push(...fields.filter((field) => !hasSameValue(mine, theirs, field)))
    if (!isConflict || prefer === 'mine') item = fields.reduce((result, field) => takeField(result, mine, field), item)
  }
  return { item, fields: conflicts }
}

/** The ends of a line belong together: one from each side could join a box to itself. */
function groupFields(kind: FlowboardKind): readonly (readonly FlowboardField[])[] {
  const ends: readonly FlowboardField[] = ['source', 'target', 'sourceHandle', 'targetHandle']
  const single = FLOWBOARD_FIELDS[kind].filter((field) => !ends.includes(field)).map((field) => [field])
  return kind === 'nodes' ? single : [ends, ...single]
}

function isChanged<Kind extends FlowboardKind>(
  kind: Kind,
  before: FlowboardItem<Kind> | undefined,
  after: FlowboardItem<Kind>,
): boolean {
  return !before || FLOWBOARD_FIELDS[kind].some((field) => !hasSameValue(before, after, field))
}

/** Who has changed the order decides on it, and what only the other side has comes last. */
function orderIds(base: readonly string[], mine: readonly string[], theirs: readonly string[]): string[] {
  const [known, own] = [new Set(base), new Set(mine)]
  const untouched = [...base.filter((id) => own.has(id)), ...mine.filter((id) => !known.has(id))]
  const isReordered = untouched.some((id, index) => id !== mine[index])
  return [...new Set(isReordered ? [...mine, ...theirs] : [...theirs, ...mine])]
}
