import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { quickScope } from '../access/index.ts'
import { globToRegExp } from './globPattern.ts'
import { createGlobExecutor } from './index.ts'

const endlessFolder = '/endless'

vi.mock(import('../workspace-index/index.ts'), async (original) => {
  const index = await original()
  return {
    ...index,
    getFileIndex: (cwd, options) => (cwd === endlessFolder ? new Promise(() => {}) : index.getFileIndex(cwd, options)),
  }
})

const context = { sessionId: 'session', agentId: 'agent', iteration: 1 }

let root: string

beforeEach(() => {
  root = useFolder()
})

test.each([
  ['src/**/*.md', ['src/a.md', 'src/x/y/a.md'], ['a.md', 'lib/src/a.md', 'src/a.mdx']],
  ['*.md', ['a.md', '.md'], ['src/a.md', 'axmd']],
  ['src/**', ['src/a', 'src/x/a'], ['src']],
  ['a?.{ts,t*x}', ['ab.ts', 'a😀.ts', 'ab.tsx'], ['a.ts', 'a/.ts', 'ab.t/x']],
  ['src\\[id]\\(a+b)$.ts', ['src/[id]/(a+b)$.ts'], ['src/i/(a+b)$.ts']],
  ['{a', ['{a'], ['a']],
])('the pattern %s', (pattern, matching, others) => {
  const expression = globToRegExp(pattern)
  expect([...matching, ...others].filter((path) => expression.test(path))).toEqual(matching)
})

test('an agent learns how many files there are, and sees the first ones in order', async () => {
  for (let index = 350; index > 100; index--) await writeFile(join(root, `${index}.ts`), '')
  await writeFile(join(root, 'a.md'), '')
  const glob = createGlobExecutor()

  const report = await glob('*.ts', root, context)
  const lines = report.split('\n')
  expect(lines.slice(0, 3)).toEqual(['Found 250 files matching pattern: *.ts', '', join(root, '101.ts')])
  expect(lines.slice(-3)).toEqual([
    join(root, '200.ts'),
    '',
    '(Showing first 100 results. Narrow the pattern or scope to view the remaining matches.)',
  ])
  expect(await glob('*.md', root, context)).toBe(`Found 1 file matching pattern: *.md\n\n${join(root, 'a.md')}`)
  expect(await glob('*.js', root, context)).toBe('No files found matching pattern: *.js')
  for (const pattern of ['**/a.md', './*.md', './a.md', '.\\a.md', join(root, '*.md'), join(root, 'a.md')]) {
    expect(await glob(pattern, root, context)).toContain('1 file')
  }
})

test('an agent sees no file that it may not read', async () => {
  await mkdir(join(root, 'secret'))
  for (const name of ['a.ts', 'secret/b.ts', 'c.ts']) await writeFile(join(root, name), '')
  const scope = quickScope('normal', root)
  const glob = createGlobExecutor({ scope: () => scope })
  expect(await glob('**/*.ts', root, context)).toContain('Found 3 files')

  for (const pattern of [join(root, 'secret/**'), 'secret']) {
    scope.rules = [{ kind: 'read', pattern, action: 'ask', origin: 'system' }]
    expect(await glob('**/*.ts', root, context)).toBe(
      `Found 2 files matching pattern: **/*.ts\n\n${join(root, 'a.ts')}\n${join(root, 'c.ts')}`,
    )
  }
  scope.rules = []
  scope.readRoots = [{ path: join(root, 'c.ts'), origin: 'grant', fileOnly: true }]
  expect(await glob('**/*.ts', root, context)).toBe(`Found 1 file matching pattern: **/*.ts\n\n${join(root, 'c.ts')}`)
})

test('a pattern that is wrong, or would take years, and a stopped call end with an error', async () => {
  await writeFile(join(root, 'a'.repeat(200)), '')
  const glob = createGlobExecutor()
  await expect(glob('{?}', root, context)).rejects.toThrow('Invalid glob pattern: {?}. Invalid regular expression')
  await expect(glob(`${'*a'.repeat(12)}b*`, root, context)).rejects.toThrow('The pattern takes too long to match')
  await expect(glob('*', root, { ...context, signal: AbortSignal.abort() })).rejects.toThrow('Glob operation aborted')
})

test('a stopped agent does not wait until a large folder is listed', async () => {
  const stop = new AbortController()
  const search = createGlobExecutor()('*.ts', endlessFolder, { ...context, signal: stop.signal })
  stop.abort()
  await expect(search).rejects.toThrow('Glob operation aborted')
})
