/*
 * Has git itself write an index and expects `formatIndex` to make the same bytes of the same
 * entries, for both hash formats.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { formatIndex } from './formatIndex.ts'

test.each(['sha1', 'sha256'])('an index is what git would write, with %s', (format) => {
  const folder = useFolder()
  execFileSync('git', ['init', '--quiet', `--object-format=${format}`], { cwd: folder })
  const hash = 'ab'.repeat(format === 'sha1' ? 20 : 32)
  const names = [
    'b',
    'a-b',
    'ab/b',
    'é \n',
    '\u{1F600}',
    '\uFFFF',
    `z/${'long/'.repeat(900)}x`,
    'x'.repeat(5),
    'x'.repeat(6),
  ]
  const entries = [...names.map((name) => `100644 ${hash}\t${name}`), `100755 ${hash}\ta`, `120000 ${hash}\tlink`]
  const index = join(folder, 'index')
  execFileSync('git', ['update-index', '-z', '--index-info'], {
    cwd: folder,
    env: { ...process.env, GIT_INDEX_FILE: index },
    input: entries.map((entry) => `${entry}\0`).join(''),
  })
  expect(formatIndex(entries)).toEqual(readFileSync(index))
})
