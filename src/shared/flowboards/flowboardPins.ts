import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { withoutLooseEdges } from './diagram.ts'
import {
  FLOWBOARD_FIELDS,
  type FlowboardField,
  type FlowboardItem,
  type FlowboardKind,
  getFieldValue,
  hasSameValue,
  indexItems,
  takeField,
} from './itemFields.ts'

/** What a person has set by hand, by the ids of boxes and lines. Agents leave it as it is. */
export type FlowboardPins = Readonly<Record<FlowboardKind, ReadonlyMap<string, ReadonlySet<FlowboardField>>>>

/** The pins as the board's file has them. */
export interface FlowboardPinsJson {
  nodos?: Record<string, string[]>
  conexiones?: Record<string, string[]>
}

/** What an agent wanted to change and the person keeps. Without a field, it wanted to delete the whole. */
export type RefusedFlowboardChange = { kind: FlowboardKind; id: string } & (
  | { field: FlowboardField; kept: unknown; attempted: unknown }
  | { field?: undefined }
)

export const NO_PINS: FlowboardPins = { nodes: new Map(), edges: new Map() }

export function pinFields(
  pins: FlowboardPins,
  kind: FlowboardKind,
  id: string,
  fields: readonly FlowboardField[],
): FlowboardPins {
  if (fields.length === 0) return pins
  return { ...pins, [kind]: new Map(pins[kind]).set(id, new Set([...(pins[kind].get(id) ?? []), ...fields])) }
}

export function releaseItem(pins: FlowboardPins, kind: FlowboardKind, id: string): FlowboardPins {
  if (!pins[kind].has(id)) return pins
  return { ...pins, [kind]: new Map([...pins[kind]].filter(([other]) => other !== id)) }
}

/** What the person has drawn is theirs, and what they have changed of the rest. */
export function pinUserEdit(pins: FlowboardPins, before: FlowboardDiagram, after: FlowboardDiagram): FlowboardPins {
  return { nodes: pinItems(pins, 'nodes', before, after), edges: pinItems(pins, 'edges', before, after) }
}

function pinItems(
  pins: FlowboardPins,
  kind: FlowboardKind,
  before: FlowboardDiagram,
  after: FlowboardDiagram,
): FlowboardPins[FlowboardKind] {
  const [old, current] = [indexItems(before, kind), indexItems(after, kind)]
  const result = new Map([...pins[kind]].filter(([id]) => current.has(id) || !old.has(id)))
  for (const [id, item] of current) {
    const known = old.get(id)
    const changed = FLOWBOARD_FIELDS[kind].filter((field) => !known || !hasSameValue(known, item, field))
    if (changed.length > 0) result.set(id, new Set([...(result.get(id) ?? []), ...changed]))
  }
  return result
}

/** Applies the diagram that an agent proposes, but for what the person has pinned. */
export function mergeAgentDiagram(
  current: FlowboardDiagram,
  proposal: FlowboardDiagram,
  pins: FlowboardPins,
): { diagram: FlowboardDiagram; refused: RefusedFlowboardChange[] } {
  const nodes = mergeItems('nodes', current, proposal, pins)
  const edges = mergeItems('edges', current, proposal, pins)
  const diagram = { ...current, nodes: nodes.items, edges: edges.items }
  return { diagram: withoutLooseEdges(diagram), refused: [...nodes.refused, ...edges.refused] }
}

function mergeItems<Kind extends FlowboardKind>(
  kind: Kind,
  current: FlowboardDiagram,
  proposal: FlowboardDiagram,
  pins: FlowboardPins,
): { items: FlowboardItem<Kind>[]; refused: RefusedFlowboardChange[] } {
  const [known, proposed] = [indexItems(current, kind), indexItems(proposal, kind)]
  const refused: RefusedFlowboardChange[] = []
  const items = [...proposed.values()].map((item) => {
    const before = known.get(item.id)
    if (!before) return item
    const merged = mergeItem(kind, before, item, pins[kind].get(item.id))
    refused.push(...merged.refused)
    return merged.item
  })
  for (const [index, item] of [...known.values()].entries()) {
    if (proposed.has(item.id) || !pins[kind].get(item.id)?.size) continue
    refused.push({ kind, id: item.id })
    items.splice(index, 0, item)
  }
  return { items, refused }
}

/** Takes over what an agent has changed in a box or line, except for what the person has pinned. */
function mergeItem<Kind extends FlowboardKind>(
  kind: Kind,
  current: FlowboardItem<Kind>,
  proposed: FlowboardItem<Kind>,
  pinned: ReadonlySet<FlowboardField> = new Set(),
): { item: FlowboardItem<Kind>; refused: RefusedFlowboardChange[] } {
  const fields = FLOWBOARD_FIELDS[kind].filter((field) => pinned.has(field) && !hasSameValue(current, proposed, field))
  return {
    item: fields.reduce((item, field) => takeField(item, current, field), proposed),
    refused: fields.map((field) => ({
      kind,
      id: current.id,
      field,
      kept: getFieldValue(current, field),
      attempted: getFieldValue(proposed, field),
    })),
  }
}

/** Leaves out fields that this version does not pin. */
export function readPins({ nodos = {}, conexiones = {} }: FlowboardPinsJson = {}): FlowboardPins {
  return { nodes: readFields('nodes', nodos), edges: readFields('edges', conexiones) }
}

export function writePins({ nodes, edges }: FlowboardPins): FlowboardPinsJson {
  return { nodos: writeFields(nodes), conexiones: writeFields(edges) }
}

function readFields(kind: FlowboardKind, lists: Readonly<Record<string, readonly string[]>>) {
  return new Map(
    Object.entries(lists).map(([id, names]) => [
      id,
      new Set(FLOWBOARD_FIELDS[kind].filter((field) => names.includes(field))),
    ]),
  )
}

function writeFields(pins: FlowboardPins[FlowboardKind]) {
  return Object.fromEntries([...pins].map(([id, fields]) => [id, [...fields]]))
}
