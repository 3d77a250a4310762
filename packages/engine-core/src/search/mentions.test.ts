/*
 * Checks which words behind an "@" end up as matched files and which as ignored mentions, in a
 * real folder made anew before each test. Prompts are read relative to its subfolder "app", so the
 * file "outside", one level up, exists and still must not match.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { enrichPromptWithMentions } from './index.ts'

let root: string

beforeEach(async () => {
  root = useFolder()
  await mkdir(join(root, 'app', '(shop)'), { recursive: true })
  for (const name of ['a.ts', 'b.ts', 'c.ts', '..notes', '(shop)/[id].ts', 'what (now?)'])
    await writeFile(join(root, 'app', name), '')
  await writeFile(join(root, 'outside'), '')
})

// A closing bracket at the end of a word counts as the end of the sentence, so "@(shop)" in the
// last row is reported as "(shop".
test.each([
  ['@a.ts and (see\n@b.ts), "again" @a.ts!', ['a.ts', 'b.ts'], []],
  ['@./a.ts @"b.ts" @(shop)/[id].ts @..notes', ['a.ts', 'b.ts', '(shop)/[id].ts', '..notes'], []],
  ['@"what (now?)", @"a.ts and @b.ts', ['what (now?)', 'a.ts', 'b.ts'], []],
  ['ana@a.ts @a.ts@2 @ @.', [], []],
  ['@../outside @gone.ts @(shop)', [], ['../outside', 'gone.ts', '(shop']],
])('in %j a person names the right files', async (prompt, matchedFiles, ignoredMentions) => {
  const enriched = await enrichPromptWithMentions(prompt, join(root, 'app'))
  expect(enriched).toMatchObject({ prompt, matchedFiles, ignoredMentions })
})

test('absolute paths count, and limits leave out the later files', async () => {
  const app = join(root, 'app')
  const prompt = `@${join(app, 'a.ts')} @b.ts @c.ts`
  const matched = async (options: object) => (await enrichPromptWithMentions(prompt, app, options)).matchedFiles
  expect(await matched({})).toEqual(['a.ts', 'b.ts', 'c.ts'])
  expect(await matched({ maxFiles: 1 })).toEqual(['a.ts'])
  // Each file counts as 10 bytes, though all are empty: floor(29 / 10) = 2 files fit.
  expect(await matched({ maxFileBytes: 10, maxTotalBytes: 29 })).toEqual(['a.ts', 'b.ts'])
  // Without a total, the size for one file limits nothing here.
  expect(await matched({ maxFileBytes: 10 })).toEqual(['a.ts', 'b.ts', 'c.ts'])
})
