/*
 * Runs the glob and search executors with ripgrep mocked away, so that texts are searched by the
 * JavaScript fallback. The folder holds the same two lines under names that the fallback takes or
 * skips.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { createGlobExecutor, createSearchExecutor } from './index.ts'

// A machine for which there is no ripgrep.
vi.mock(import('../ripgrep/index.ts'), async (original) => ({
  ...(await original()),
  findRipgrep: async () => undefined,
}))

const context = { sessionId: 'session', agentId: 'agent', iteration: 1 }

let root: string

beforeEach(async () => {
  root = useFolder()
  // Only the first two are searched: ".env" is a dot file without extension, "png" is no text, and
  // 21 folders exceed the depth of 20.
  for (const path of ['src/A.TS', 'Makefile', '.env', 'photo.png', 'node_modules/a.js', `${'deep/'.repeat(21)}a.ts`]) {
    await mkdir(dirname(join(root, path)), { recursive: true })
    await writeFile(join(root, path), `one\nneedle ${'a'.repeat(50)}\n`)
  }
})

test('an agent still finds files and texts', async () => {
  // Letter case counts, so "a.ts" does not match "TS".
  expect(await createGlobExecutor()('**/*.{TS,js}', root, context)).toContain('Found 1 file ')
  const report = await createSearchExecutor()('^nee', root, context)
  const line = `2 | needle ${'a'.repeat(50)}`
  expect(report).toBe(`Found 2 matches for pattern: ^nee\n\nMakefile\n${line}\n\nsrc/A.TS\n${line}`)
})

test('a pattern that would take years is stopped', async () => {
  // Nothing can follow "$" here, so the 50 letters are split up in every possible way.
  await expect(createSearchExecutor()('(a+)+$b', root, context)).rejects.toThrow('takes too long')
})
