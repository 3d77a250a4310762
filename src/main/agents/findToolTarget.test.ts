/*
 * Gives findToolTarget one shape of tool input per row and compares the single line it picks.
 */
import { expect, test } from 'vitest'
import { findToolTarget } from './findToolTarget.ts'

const patch = '*** Begin Patch\n*** Update File: src/cart.js\n@@\n-a\n+b\n*** Add File: b.js\n+c\n*** End Patch'

// `path` wins over the earlier `new_text`, a blank note is passed over, and a number yields
// nothing.
test.each([
  [{ new_text: 'const a = 1\nconst b = 2', path: 'src/a.ts' }, 'src/a.ts'],
  [{ input: patch }, 'src/cart.js'],
  [{ commands: ['npm test\nls'] }, 'npm test'],
  [{ requests: [{ prompt: 'How?', url: 'https://a.example' }] }, 'https://a.example'],
  [{ note: ' ', name: 'release' }, 'release'],
  [{ count: 3 }, undefined],
])('an agent that calls a tool with %j works on %j', (input, target) => {
  expect(findToolTarget(input)).toBe(target)
})
