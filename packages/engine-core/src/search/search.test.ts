/*
 * Runs whole searches with ripgrep over two small files, made anew before each test, and compares
 * the reports that an agent would get. The later tests cover what a report must hold back, how it
 * is cut and stored, and how failures are worded.
 */
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { quickScope } from '../access/index.ts'
import { explainRipgrepFailure } from '../ripgrep/index.ts'
import { createSearchExecutor } from './index.ts'

const context = { sessionId: 'session', agentId: 'agent', iteration: 1, toolCallId: 'call' }

let root: string

beforeEach(async () => {
  root = useFolder()
  await mkdir(join(root, 'src'))
  // The carriage returns must not show up in a report. In the other file, "A Needle." must stay
  // out, since letter case counts.
  await writeFile(join(root, 'src', 'b.ts'), 'const needle = 1\r\n\r\n  needle()\r\n')
  await writeFile(join(root, 'a.md'), 'A Needle.\nThe needle\nin the hay.\n')
})

afterEach(() => vi.unstubAllEnvs())

test.each([
  [
    'needle',
    'Found 3 matches for pattern: needle\n\na.md\n2 | The needle\n\nsrc/b.ts\n1 | const needle = 1\n3 |   needle()',
  ],
  ['needle(?=\\()', 'Found 1 match for pattern: needle(?=\\()\n\nsrc/b.ts\n3 |   needle()'],
  ['needle\\nin', 'Found 2 matches for pattern: needle\\nin\n\na.md\n2 | The needle\n3 | in the hay.'],
  ['nothing', 'No matches found for pattern: nothing'],
])('an agent finds %s', async (query, report) => {
  expect(await createSearchExecutor()(query, root, context)).toBe(report)
})

// With "--pre", ripgrep runs a program on each file that it searches. The option is tried by both
// ways in, the settings file and the query itself, and the program would leave the file "started"
// behind.
test.skipIf(process.platform === 'win32')('neither a query nor settings of ripgrep start a program', async () => {
  const program = join(root, 'program')
  await writeFile(program, `#!/bin/sh\ntouch ${root}/started\n`, { mode: 0o755 })
  await writeFile(join(root, 'settings'), `--pre=${program}\n`)
  vi.stubEnv('RIPGREP_CONFIG_PATH', join(root, 'settings'))
  for (const query of ['needle', `--pre=${program}`]) await createSearchExecutor()(query, root, context)
  expect(existsSync(join(root, 'started'))).toBe(false)
})

test('an agent sees no line of a file that it may not read', async () => {
  const scope = quickScope('estricto', join(root, 'src'))
  const report = await createSearchExecutor({ scope, maxResults: 2 })('needle', root, context)
  // "b.ts" has exactly two matches, which is the limit. Were the unreadable one in "a.md" counted
  // as well, the report would begin with "Showing" and speak of more.
  expect(report).toMatch(/^Found 2 matches .*\n\nsrc\/b\.ts\n/)
})

test('a result has a limit, shows the match in a long line, and is kept whole when it is cut', async () => {
  // Each "é" takes two bytes, while ripgrep gives the column in bytes. Taken as characters, 9998
  // bytes before the match would put the excerpt among the "x" instead of around character 4999.
  const line = `${'é'.repeat(5000)}needle${'x'.repeat(5000)}\n`
  await writeFile(join(root, 'long.txt'), line.repeat(300))
  const saved: string[] = []
  const artifactStore = {
    write: async ({ content }: { content: string }) => {
      saved.push(content)
      return { artifactId: 'art_1', sizeBytes: 1 }
    },
  }
  const report = await createSearchExecutor({ artifactStore })('éneedlex', root, context)
  expect(report).toMatch(/^Showing 200 matches .*\nThere are more\./)
  expect(report).toContain('search output truncated')
  expect(report.length).toBeLessThan(31_000)
  // The store gets all 200 lines, each cut to its excerpt with "…" at both ends, while the report
  // itself stays below 31,000 characters.
  expect(saved.join('').match(/^\d+ \| …é+needlex+…$/gm)).toHaveLength(200)

  // A store that fails must not fail the search: the report still comes and says that the rest is
  // lost.
  const full = { write: () => Promise.reject(new Error('disk full')) }
  const unsaved = await createSearchExecutor({ artifactStore: full })('éneedlex', root, context)
  expect(unsaved).toMatch(/^Showing 200 matches [^]*it is lost/)
})

test('a failed search says why', async () => {
  await expect(createSearchExecutor()('needle(', root, context)).rejects.toThrow(/regex parse error:[^]*unclosed group/)
  const search = createSearchExecutor()('needle', join(root, 'gone'), context)
  await expect(search).rejects.toThrow('spawn <path> ENOENT')
  const stopped = createSearchExecutor()('needle', root, { ...context, signal: AbortSignal.abort() })
  await expect(stopped).rejects.toThrow('aborted')
})

// Blank output falls back to the exit code, and a parse error keeps five lines after its first.
// Other reasons are cut to one line, and a long one to 300 characters.
test.each([
  ['  \n', 'ripgrep exited with code 2'],
  ['\nrg: /home/ana/x: Permission denied\nmore', 'rg: <path>: Permission denied'],
  [`rg: 'C:\\Users\\ana' is gone`, `rg: '<path>' is gone`],
  [`Regex parse error:\n${'line\n'.repeat(9)}`, `Regex parse error:${'\nline'.repeat(5)}`],
  ['x'.repeat(400), 'x'.repeat(300)],
])('the reason %j names no path of the machine', (stderr, reason) => {
  expect(explainRipgrepFailure(stderr, 2)).toBe(reason)
})
