import { isRecord } from '@loomdesk/engine-shared'

/** A node of the tree that `Accessibility.getFullAXTree` answers. */
export interface AxNode {
  nodeId: string
  ignored?: boolean
  role?: AxValue
  name?: AxValue
  value?: AxValue
  childIds?: readonly string[]
  properties?: readonly { name: string; value?: AxValue }[]
  backendDOMNodeId?: number
}

interface AxValue {
  value?: unknown
}

/** What a person calls an element, such as the button "Pay". */
export interface ElementLabel {
  role: string
  name: string
}

export interface OutlineOptions {
  /** Names a node for the agent. */
  refOf?(backendNodeId: number, label: ElementLabel): string
  /** What the frame shows whose element this is. */
  findFrame?(backendNodeId: number): OutlinedFrame | undefined
}

export interface OutlinedFrame extends OutlineOptions {
  nodes: readonly AxNode[]
}

const INTERACTIVE_ROLES = new Set([
  'button',
  'link',
  'textbox',
  'checkbox',
  'radio',
  'combobox',
  'listbox',
  'searchbox',
  'slider',
  'spinbutton',
  'switch',
  'tab',
  'menuitem',
  'option',
  'treeitem',
  'input',
])

/**
 * Describes a page to an agent: a line for each role, indented by depth, with name and value below. What can be clicked or
 * filled in carries a reference, which leads to its backend node id.
 */
export function parseAxTree(
  nodes: readonly AxNode[] = [],
  options: OutlineOptions = {},
): { yaml: string; refMap: Map<string, number> } {
  const refMap = new Map<string, number>()
  const lines: string[] = []
  const writeFrame = (frame: OutlinedFrame, depth: number) => {
    const byId = new Map(frame.nodes.map((node) => [node.nodeId, node]))
    const children = new Set(frame.nodes.flatMap(({ childIds }) => childIds ?? []))
    const roots = frame.nodes.filter(({ nodeId }) => !children.has(nodeId))
    const writeNode = (node: AxNode, depth: number) => {
      // A node that stands below itself would have no end.
      if (!byId.delete(node.nodeId)) return
      const role = getValueString(node.role) || 'GenericContainer'
      // Inline text boxes repeat the text of their parent line by line.
      if (role === 'InlineTextBox') return
      const isShown = node.ignored !== true
      if (isShown) writeLines(node, role, depth)
      const below = isShown ? depth + 1 : depth
      for (const id of node.childIds ?? []) {
        const child = byId.get(id)
        if (child) writeNode(child, below)
      }
      const inner = node.backendDOMNodeId === undefined ? undefined : frame.findFrame?.(node.backendDOMNodeId)
      if (inner) writeFrame(inner, below)
    }
    const writeLines = (node: AxNode, role: string, depth: number) => {
      const indent = '  '.repeat(depth)
      const id = node.backendDOMNodeId
      let mark = ''
      if (id !== undefined && isInteractive(node)) {
        const ref = frame.refOf?.(id, labelOf(node)) ?? `ref_${refMap.size + 1}`
        refMap.set(ref, id)
        mark = ` [${ref}]`
      }
      lines.push(`${indent}- role: ${role}${mark}`)
      for (const field of ['name', 'value'] as const) {
        const text = getValueString(node[field])
        if (text) lines.push(`${indent}  ${field}: ${JSON.stringify(text)}`)
      }
    }
    for (const root of roots.length > 0 ? roots : frame.nodes.slice(0, 1)) writeNode(root, depth)
  }
  writeFrame({ ...options, nodes }, 0)
  return { yaml: lines.join('\n'), refMap }
}

/** The longest name of an element that is kept. A link may hold a whole article. */
const MAX_LABEL_LENGTH = 200

export function labelOf({ role, name }: AxNode): ElementLabel {
  return { role: getValueString(role) ?? '', name: (getValueString(name) ?? '').slice(0, MAX_LABEL_LENGTH) }
}

function isInteractive({ ignored, role, properties = [] }: AxNode): boolean {
  if (ignored) return false
  if (typeof role?.value === 'string' && INTERACTIVE_ROLES.has(role.value.toLowerCase())) return true
  return properties.some(({ name, value }) => name === 'focusable' && value?.value === true)
}

function getValueString(field: unknown): string | undefined {
  const value = isRecord(field) ? field['value'] : undefined
  return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : undefined
}
