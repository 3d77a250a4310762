/*
 * Checks which files a tool call is said to touch, before any tool runs. Each case declares a
 * built-in tool for a working directory, hands it an input through `describeToolCall`, and
 * compares the kind and resolved path of what comes back.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describeToolCall } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { declareBuiltinTool } from '../tools/index.ts'

/**
 * The removed line holds a file marker as text. It starts with `-`, so it must not count as a
 * third target.
 */
const patch = `*** Begin Patch
*** Update File: src/a.ts
*** Move to: /etc/b.ts
@@
-*** Add File: text
*** End Patch`

// An empty `path` beside a filled `files` gives 'unknown', because the first field present decides
// even when it names nothing.
test.each<[string, unknown, string[] | 'unknown']>([
  ['read_files', { files: [{ path: 'a', start_line: 1 }, 'b', ' '] }, ['read /w/a', 'read /w/b']],
  ['read_files', { path: '', files: ['a'] }, 'unknown'],
  ['editor', { path: 'a', new_text: '' }, ['write /w/a']],
  ['editor', { file: 'a' }, 'unknown'],
  ['apply_patch', { input: patch }, ['write /w/src/a.ts', 'write /etc/b.ts']],
  ['apply_patch', patch.replaceAll('\n', '\r\n'), ['write /w/src/a.ts', 'write /etc/b.ts']],
  ['apply_patch', 'no patch', 'unknown'],
  ['run_commands', { commands: ['cat /etc/passwd'] }, ['read /w']],
  ['glob', { pattern: '**' }, ['read /w']],
  ['ask_question', { path: 'a' }, []],
])('%s tells what it touches: %j', (tool, input, expected) => {
  const { targets } = describeToolCall(declareBuiltinTool(tool, '/w'), input)
  expect(targets === 'unknown' ? targets : targets.map(({ kind, realPath }) => `${kind} ${realPath}`)).toEqual(expected)
})

// `circle` points to itself, so it has no end to follow and the path stays as joined.
test('a tool tells where a link leads, also one that leads nowhere', () => {
  const folder = useFolder()
  symlinkSync('/etc', join(folder, 'link'))
  symlinkSync('circle', join(folder, 'circle'))
  const { targets } = describeToolCall(declareBuiltinTool('read_files', folder), ['link/new', 'circle/a'])
  expect(targets).toEqual([
    { path: 'link/new', realPath: '/etc/new', kind: 'read' },
    { path: 'circle/a', realPath: join(folder, 'circle/a'), kind: 'read' },
  ])
})
