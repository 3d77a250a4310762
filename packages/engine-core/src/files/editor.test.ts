/*
 * Runs the editor executor against real files and reads the disk back, since the returned report
 * alone would not prove what was written. `beforeEach` resets `root` and `cwd`, the state the
 * tests share, and `edit` builds a new executor for each call. The workspace `cwd` lies one level
 * below `root`, so a path such as `../x` leaves the workspace but still lands in the test's
 * folder, where a stray file can be seen.
 */
import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { quickScope } from '../access/index.ts'
import { createEditorExecutor, type EditorInput, type EditorOptions } from './index.ts'

let root: string
let cwd: string

beforeEach(async () => {
  root = useFolder()
  cwd = join(root, 'app')
  await mkdir(cwd)
})

function edit(input: EditorInput, options: EditorOptions = {}, approvalGranted = false): Promise<string> {
  return createEditorExecutor(options)(input, cwd, { sessionId: 's', agentId: 'a', iteration: 1, approvalGranted })
}

// The search tries the old text as given, then with `\r\n`, then with `\n`, and takes the first
// spelling that occurs. So in `a\nb a\r\nb` the given `a\r\nb` matches once, and the `a\nb` before
// it is no second occurrence. In the first Windows row the old text `\nb` begins inside a line
// end: the `\r` stays, so the new text must start with a bare `\n`.
test.each<[string, string, Omit<EditorInput, 'path'>, string]>([
  ['signs of replacement patterns', 'a b c', { old_text: 'b', new_text: '$& $1 $$' }, 'a $& $1 $$ c'],
  ['a removed text', 'abc', { old_text: 'b' }, 'ac'],
  ['Windows lines', '\uFEFFa\r\nb\r\nc', { old_text: '\nb', new_text: '\nx\ny' }, '\uFEFFa\r\nx\r\ny\r\nc'],
  ['several Windows lines', 'a\r\nb\r\nc', { old_text: 'a\nb\n', new_text: 'x\ny\n' }, 'x\r\ny\r\nc'],
  ['lines copied from Windows', 'a\nb\nc', { old_text: 'a\r\nb', new_text: 'x' }, 'x\nc'],
  ['the exact text first', 'a\nb a\r\nb', { old_text: 'a\r\nb', new_text: 'x' }, 'a\nb x'],
  ['Windows lines among others', '1\n2\na\r\nb', { old_text: 'a\nb', new_text: 'x' }, '1\n2\nx'],
  ['a first line', '\uFEFFa\r\nb', { insert_line: 1, new_text: 'x\ny' }, '\uFEFFx\r\ny\r\na\r\nb'],
  ['a last line', 'a\nb', { insert_line: 3, new_text: 'c' }, 'a\nb\nc'],
])('an edit writes exactly what it says: %s', async (_, before, input, after) => {
  const file = join(cwd, 'file')
  await writeFile(file, before)
  await edit({ path: 'file', ...input })
  await expect(readFile(file, 'utf8')).resolves.toBe(after)
})

// Overlapping matches count as several: in `aaa`, `aa` stands at 0 and again at 1. The text `a\n`
// splits into two lines, the last one empty, so 3 is the highest line to insert at and 4 is
// refused.
test.each<[string | Buffer, Omit<EditorInput, 'path'>, string]>([
  ['a', { old_text: '', new_text: 'b' }, 'Parameter `old_text` is required'],
  ['a', { old_text: 'b', new_text: 'c' }, 'text not found in'],
  ['aaa', { old_text: 'aa', new_text: 'b' }, 'multiple occurrences'],
  ['a\r\nb a\r\nb', { old_text: 'a\nb', new_text: '' }, 'multiple occurrences'],
  ['a\n', { insert_line: 4, new_text: 'b' }, 'in the range 1-3. Use 3 to append at EOF.'],
  ['a\n', { insert_line: 0, new_text: 'b' }, 'Invalid insert_line: 0'],
  [Buffer.from('caf\u00e9', 'latin1'), { old_text: 'c', new_text: 'C' }, 'changing it would damage it'],
])('an edit that cannot be made leaves the file as it was: %j %j', async (contents, input, message) => {
  const file = join(cwd, 'file')
  await writeFile(file, contents)
  await expect(edit({ path: 'file', ...input })).rejects.toThrow(message)
  // Compared as bytes, because decoding the Latin-1 row as UTF-8 could hide damage.
  await expect(readFile(file)).resolves.toEqual(Buffer.from(contents))
  await expect(readdir(cwd)).resolves.toEqual(['file'])
})

test('edits of one file at the same time all stay', async () => {
  await writeFile(join(cwd, 'file'), 'a b c')
  // Each call reads and writes without waiting in between, so the second starts from `a! b c` and
  // the third from `a! b! c`. With a pause between reading and writing, the last writer would undo
  // the others.
  await Promise.all(['a', 'b', 'c'].map((old_text) => edit({ path: 'file', old_text, new_text: `${old_text}!` })))
  await expect(readFile(join(cwd, 'file'), 'utf8')).resolves.toBe('a! b! c!')
})

test('an edit counts as made when the host fails to take note of it', async () => {
  const options = { onFilesChanged: () => Promise.reject(new Error('broken')) }
  await expect(edit({ path: 'file', new_text: 'a' }, options)).resolves.toContain('Created')
})

test('the report shows the changed lines, up to a limit', async () => {
  await writeFile(join(cwd, 'file'), 'a\nb\nc')
  // Places are compared one by one: `b` became `x`, `c` stayed third, and `d` is a new fourth
  // line.
  await expect(edit({ path: 'file', old_text: 'b\nc', new_text: 'x\nc\nd' })).resolves.toBe(
    `Edited ${join(cwd, 'file')}\n\`\`\`diff\n-2: b\n+2: x\n+4: d\n\`\`\``,
  )
  // The file now holds `a\nx\nc\nd`. The first changed place uses up both lines of the limit, so
  // the second one is cut.
  await expect(edit({ path: 'file', old_text: 'a\nx', new_text: '1\n2' }, { maxDiffLines: 2 })).resolves.toMatch(
    /-1: a\n\+1: 1\n\.\.\. diff truncated \.\.\.\n```$/,
  )
})

test.each([
  ['first\nsecond', '+2: second'],
  ['zero\nfirst', '-1: first\n+1: zero\n+2: first'],
])('lines behind an added one do not count as changed: %j', async (new_text, changes) => {
  const file = join(cwd, 'file')
  // The 500 equal lines exceed the default limit of 200, so a report that counted shifted lines as
  // changed would be truncated.
  await writeFile(file, `first${'\nsame'.repeat(500)}\nlast`)
  const report = await edit({ path: 'file', old_text: 'first', new_text })
  expect(report).toBe(`Edited ${file}\n\`\`\`diff\n${changes}\n\`\`\``)
})

test('a folder granted while the session runs is open at the next call', async () => {
  const scope = quickScope('normal', cwd)
  const options = { scope: () => scope }
  // `app2` begins with the name of the workspace folder, so comparing paths as plain text would
  // wrongly let it in.
  const outside = { path: '../app2/new/file', new_text: 'text' }
  await expect(edit(outside, options)).rejects.toThrow('está fuera del alcance de la sesión')
  scope.readRoots.push({ path: join(root, 'app2'), origin: 'grant' })
  scope.writeRoots.push({ path: join(root, 'app2'), origin: 'grant' })
  await edit(outside, options)
  await expect(readFile(join(root, 'app2', 'new', 'file'), 'utf8')).resolves.toBe('text')
})

test('an approved call may write where the person would be asked, and never where it is forbidden', async () => {
  const outside = { path: join(root, 'file'), new_text: '' }
  // Approval is passed here too, so the refusal comes from the scope and not from a missing
  // answer.
  await expect(edit(outside, { scope: quickScope('estricto', cwd) }, true)).rejects.toThrow('No se puede escribir')
  await edit(outside, { scope: quickScope('normal', cwd) }, true)
  await expect(readdir(root)).resolves.toContain('file')
})

test('without a scope, edits stay in the workspace', async () => {
  const options = { workspaceRoot: cwd, allowedRoots: [join(root, 'memory')] }
  await symlink(root, join(cwd, 'link'))
  // The target does not exist yet, but writing through the link would create it outside the
  // workspace.
  await symlink('../missing', join(cwd, 'dangling'))
  for (const path of ['../x', join(root, 'x'), 'link/x', 'dangling']) {
    await expect(edit({ path, new_text: '' }, options)).rejects.toThrow(`Path "${path}" is outside`)
  }
  await expect(edit({ path: '../x', new_text: '' })).rejects.toThrow('Path must stay within cwd: ../x')
  await edit({ path: '../memory/note', new_text: '' }, options)
  // Neither `x` nor `missing` may appear here, which shows that the refused calls wrote nothing
  // outside.
  await expect(readdir(root)).resolves.toEqual(['app', 'memory'])
})
