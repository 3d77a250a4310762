/*
 * Lets boxes and lines be compared and changed field by field, wherever the field is kept.
 * Comparison uses what a field comes to, with defaults filled in, while copying uses what the item
 * itself names. The merging of pins and proposals builds on both.
 */
import type { FlowboardDiagram, FlowboardEdge, FlowboardNode } from '@loomdesk/ipc/areas/flowboard'
import { getNodeSize } from './diagram.ts'

/**
 * These are the property names of the diagram itself, so a kind can be used to look up its list.
 */
export type FlowboardKind = 'nodes' | 'edges'

export type FlowboardItem<Kind extends FlowboardKind> = FlowboardDiagram[Kind][number]

/** What people and agents each can have changed of a box or a line. */
export const FLOWBOARD_FIELDS = {
  nodes: ['position', 'width', 'height', 'label', 'shape', 'icon', 'fill', 'stroke', 'textColor'],
  edges: [
    'source',
    'target',
    'sourceHandle',
    'targetHandle',
    'routing',
    'markerStart',
    'markerEnd',
    'label',
    'stroke',
    'strokeWidth',
    'dashed',
  ],
} as const

export type FlowboardField = (typeof FLOWBOARD_FIELDS)[FlowboardKind][number]

/** What the field comes to: a box that names its shape's size is no other than one without a size. */
export function getFieldValue(item: FlowboardNode | FlowboardEdge, field: FlowboardField): unknown {
  // A line that does not say whether it is dashed equals one that says false.
  if (field === 'dashed') return getOwnValue(item, field) ?? false
  if (isNode(item) && (field === 'width' || field === 'height')) return getNodeSize(item)[field]
  return getOwnValue(item, field)
}

export function hasSameValue(
  a: FlowboardNode | FlowboardEdge,
  b: FlowboardNode | FlowboardEdge,
  field: FlowboardField,
): boolean {
  const [first, second] = [getFieldValue(a, field), getFieldValue(b, field)]
  // Positions are objects, and two with the same numbers need not be the same object, so their
  // text is compared. Other fields are compared directly.
  return first === second || (field === 'position' && JSON.stringify(first) === JSON.stringify(second))
}

/** Gives an item the field of another one. What that does not name, it no longer names either. */
export function takeField<Item extends FlowboardNode | FlowboardEdge>(
  item: Item,
  from: Item,
  field: FlowboardField,
): Item {
  // Takes the value as named, not what it comes to. Otherwise a box without a width would hand on
  // the width of its shape as a fixed one.
  const value = getOwnValue(from, field)
  if (!isNode(item) || isOutsideOfData(field)) return withField(item, field, value)
  return { ...item, data: withField(item.data, field, value) }
}

export function indexItems<Kind extends FlowboardKind>(
  diagram: FlowboardDiagram,
  kind: Kind,
): Map<string, FlowboardItem<Kind>> {
  const items: readonly FlowboardItem<Kind>[] = diagram[kind]
  // The map keeps the order of the diagram, on which `mergeItems` relies to put kept items back in
  // their places. If an id occurs twice, the later item wins.
  return new Map(items.map((item) => [item.id, item]))
}

function getOwnValue(item: FlowboardNode | FlowboardEdge, field: FlowboardField): unknown {
  // The label of a box is in its `data`, but that of a line is on the line itself.
  const holder: Partial<Record<FlowboardField, unknown>> = isNode(item) && !isOutsideOfData(field) ? item.data : item
  return holder[field]
}

function withField<Holder extends object>(holder: Holder, field: FlowboardField, value: unknown): Holder {
  // Undefined removes the key instead of storing it, so the field is really absent.
  if (value !== undefined) return { ...holder, [field]: value }
  return Object.fromEntries(Object.entries(holder).filter(([name]) => name !== field)) as Holder
}

function isNode(item: FlowboardNode | FlowboardEdge): item is FlowboardNode {
  return 'position' in item
}

/**
 * A further field that boxes keep outside of `data` has to be named here, or it would be read from
 * and written to `data`.
 */
function isOutsideOfData(field: FlowboardField): boolean {
  return field === 'position' || field === 'width' || field === 'height'
}
