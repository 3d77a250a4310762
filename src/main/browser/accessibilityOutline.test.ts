/*
 * Tests parseAxTree on one small tree with ignored nodes, a missing child, a cycle and values that
 * are not strings, and on no nodes at all.
 */
import { expect, test } from 'vitest'
import { parseAxTree, type AxNode } from './accessibilityOutline.ts'

const node = (nodeId: string, role: string | undefined, more: Partial<AxNode> = {}): AxNode => ({
  nodeId,
  role: role === undefined ? undefined : { value: role },
  ...more,
})

test('the outline has names, values and references, and passes over what is ignored', () => {
  // Node 2 is ignored, so it gets no line and its children move up to its depth, right below main.
  // The id 'gone' matches no node and is skipped.
  const { yaml, refMap } = parseAxTree([
    node('1', 'main', { childIds: ['2', 'gone'] }),
    node('2', 'none', { ignored: true, childIds: ['3', '5', '6', '7'] }),
    node('3', 'Button', { backendDOMNodeId: 50, name: { value: 'Say "hi"\n' }, childIds: ['4'] }),
    node('4', 'InlineTextBox', { name: { value: 'Say "hi"' } }),
    node('5', 'link', { name: { value: 0 } }),
    node('6', undefined, {
      backendDOMNodeId: 60,
      value: { value: false },
      properties: [{ name: 'focusable', value: { value: true } }],
      // No page has it, and it would have no end.
      childIds: ['6'],
    }),
    node('7', 'textbox', { ignored: true, backendDOMNodeId: 70, name: { value: 'hidden' } }),
  ])
  expect(yaml).toBe(`- role: main
  - role: Button [ref_1]
    name: "Say \\"hi\\"\\n"
  - role: link
    name: "0"
  - role: GenericContainer [ref_2]
    value: "false"`)
  // The link has no backend id and so no reference; node 6 gets one for being focusable.
  expect([...refMap]).toEqual([
    ['ref_1', 50],
    ['ref_2', 60],
  ])
  expect(parseAxTree([])).toEqual({ yaml: '', refMap: new Map() })
})
