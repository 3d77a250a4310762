/*
 * Writes a tiny JavaScript project to disk and commits it, and holds the prepared answers of a
 * model that repairs it. The project, the task and the answers belong together: the answers quote
 * the project's code and amounts, so a change to one has to be carried into the others.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Scripts } from './modelServer/index.ts'

/**
 * The fault is in `find`, which stops at the first step reached. The small order comes to 6_000,
 * loses 5 % (300) and gives the expected 5_700. The large one comes to 20_000 and also loses only
 * 5 %, which gives 19_000 where its test expects 18_000. With `findLast` it reaches the 10 % step
 * and loses 2_000.
 */
const files = {
  'package.json': `{ "name": "corner-shop", "type": "module", "scripts": { "test": "node --test" } }\n`,
  'src/cart.js': `import { discountFor } from './discount.js'

/** What a cart costs, in cents. */
export function totalOf(items) {
  const sum = items.reduce((total, { price, count }) => total + price * count, 0)
  return sum - discountFor(sum)
}
`,
  'src/discount.js': `const STEPS = [
  { from: 5_000, percent: 5 },
  { from: 10_000, percent: 10 },
]

/** What is taken off an order of so many cents. */
export function discountFor(sum) {
  const step = STEPS.find(({ from }) => sum >= from)
  return step ? (sum * step.percent) / 100 : 0
}
`,
  'test/cart.test.js': `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { totalOf } from '../src/cart.js'

test('a small order has a small discount', () => {
  assert.equal(totalOf([{ price: 2_000, count: 3 }]), 5_700)
})

test('a large order has a large one', () => {
  assert.equal(totalOf([{ price: 5_000, count: 4 }]), 18_000)
})
`,
}

/** Makes a small repository with a fault that its tests find. */
export function createShop(folder: string): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder })
  // Naming the branch keeps it the same whatever default this machine's git has.
  git('init', '--quiet', '--initial-branch=main')
  // A commit needs a name and an address, and the machine may have none set.
  git('config', 'user.name', 'Ana')
  git('config', 'user.email', 'ana@example.com')
  git('add', '.')
  git('commit', '--quiet', '--message', 'Open the shop')
}

/**
 * Also the key of the answers below. The `old_text` in them repeats a line of `src/discount.js`
 * with its indentation, so both must change together.
 */
export const SHOP_TASK = 'Large orders cost too much. Find out why, and mend it.'

/** The work of an agent that finds the fault and mends it. */
export const shopScripts = {
  [SHOP_TASK]: [
    [
      'I look at how a total comes about, and at what the tests say.',
      { call: 'read_files', input: { files: [{ path: 'src/cart.js' }, { path: 'src/discount.js' }] } },
      { call: 'search_codebase', input: { queries: ['discountFor'] } },
      { call: 'run_commands', input: { commands: ['npm test | tail -n 40'] } },
    ],
    [
      'An order of 200.00 gets 5 % off instead of 10 %: `find` takes the first step that an order reaches, and the steps begin with the smallest.',
      {
        call: 'editor',
        input: {
          path: 'src/discount.js',
          old_text: '  const step = STEPS.find(({ from }) => sum >= from)',
          new_text: '  const step = STEPS.findLast(({ from }) => sum >= from)',
        },
      },
    ],
    [{ call: 'run_commands', input: { commands: ['npm test'] } }],
    [
      {
        call: 'ask_question',
        input: {
          question: 'All tests pass. Shall I add one for an order of exactly 100.00?',
          options: ['Yes', 'No, this is enough'],
        },
      },
    ],
    'Large orders get their whole discount again: `discountFor` now takes the last step that fits.',
  ],
} satisfies Scripts
