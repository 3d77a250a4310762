import { expect, test } from 'vitest'
import { extractToolTargets } from './index.ts'

const patch = `*** Begin Patch
*** Update File: src/a.ts
*** Move to: /etc/b.ts
@@
-*** Add File: text
*** End Patch`

test.each<[string, unknown, string[] | 'unknown']>([
  ['read_files', { files: [{ path: 'a', start_line: 1 }, 'b', ' '] }, ['read a', 'read b']],
  ['read_files', { path: '', files: ['a'] }, 'unknown'],
  ['editor', { path: 'a', new_text: '' }, ['write a']],
  ['editor', { file: 'a' }, 'unknown'],
  ['apply_patch', { input: patch }, ['write src/a.ts', 'write /etc/b.ts']],
  ['apply_patch', patch.replaceAll('\n', '\r\n'), ['write src/a.ts', 'write /etc/b.ts']],
  ['apply_patch', 'no patch', 'unknown'],
  ['run_commands', { commands: ['cat /etc/passwd'] }, ['read /w']],
  ['glob', { pattern: '**' }, ['read /w']],
  ['ask_question', { path: 'a' }, []],
  ['artifacts', { action: 'open', path: 'a' }, ['read a']],
  ['artifacts', { action: 'open', artifactId: '1' }, []],
  ['artifacts', { action: 'open' }, 'unknown'],
  ['artifacts', { action: 'create', assets: [{ path: 'a' }, { svg: '' }] }, ['read a']],
  ['artifact_designs', { action: 'update', assets: [{ path: 1 }] }, 'unknown'],
])('%s tells what it touches: %j', (tool, input, expected) => {
  const { targets, unknownTarget } = extractToolTargets(tool, input, '/w')
  expect(unknownTarget ? 'unknown' : targets.map(({ kind, path }) => `${kind} ${path}`)).toEqual(expected)
})
