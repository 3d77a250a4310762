/*
 * Applies whole patches to real files and compares the complete contents of the workspace
 * afterwards, so leftovers and half-made changes show up as well as wrong text. `writeFiles` sets
 * up the files, `apply` runs the patch under a normal scope on `cwd`, and `readFiles` returns what
 * is there by relative path. Links have to be gone before `readFiles` runs if they lead to a
 * folder.
 */
import { hash } from 'node:crypto'
import { chmodSync } from 'node:fs'
import { mkdir, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../../test/support/folder.ts'
import { quickScope } from '../../access/index.ts'
import { createApplyPatchExecutor } from '../index.ts'

let root: string
let cwd: string

beforeEach(async () => {
  root = useFolder()
  cwd = join(root, 'app')
  await mkdir(cwd)
})

async function writeFiles(files: Record<string, string>): Promise<void> {
  for (const [name, contents] of Object.entries(files)) {
    await mkdir(dirname(join(cwd, name)), { recursive: true })
    await writeFile(join(cwd, name), contents)
  }
}

async function readFiles(): Promise<Record<string, string>> {
  const entries = await readdir(cwd, { recursive: true, withFileTypes: true })
  // A link is not a directory entry of its own kind here, so it stays in the list, and reading one
  // that leads to a folder would fail. Folders are left out, so one that a patch has emptied does
  // not show.
  const names = entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name))
  const files = names.map(async (name) => [name.slice(cwd.length + 1), await readFile(name, 'utf8')] as const)
  return Object.fromEntries(await Promise.all(files))
}

function apply(input: string): Promise<string> {
  const execute = createApplyPatchExecutor({ scope: quickScope('normal', cwd) })
  return execute({ input }, cwd, { sessionId: 's', agentId: 'a', iteration: 1 })
}

test('one patch adds, changes, moves and deletes files', async () => {
  await writeFiles({
    'a.py': 'class A:\n    def run(self):\n        return 1\n\nclass B:\n    def run(self):\n        return 1\n',
    'bin/tool': 'old',
    'gone.png': '\u0000',
  })
  chmodSync(join(cwd, 'bin/tool'), 0o755)
  // The two `@@` headers narrow the place step by step, since `return 1` stands in both classes.
  // In the added file the leading `+` makes `*** Delete File: text` a line of content and not a
  // section.
  const report = await apply(`*** Begin Patch
*** Add File: new/file.txt
+first

+*** Delete File: text
*** Update File: a.py
@@ class B:
@@     def run(self):
-        return 1
+        return 2
*** Update File: bin/tool
*** Move to: tools/tool
@@
-old
+new
*** End of File
*** Delete File: gone.png
*** End Patch`)

  expect(report).toBe(
    'Successfully applied patch to the following files:\nnew/file.txt\na.py\nbin/tool -> tools/tool\ngone.png: [deleted]',
  )
  await expect(readFiles()).resolves.toEqual({
    'a.py': 'class A:\n    def run(self):\n        return 1\n\nclass B:\n    def run(self):\n        return 2\n',
    'new/file.txt': 'first\n\n*** Delete File: text\n',
    'tools/tool': 'new',
  })
  // A move creates a new file and removes the old one, so the permission bits have to be carried
  // over. The mask drops the bits for the file type.
  expect((await stat(join(cwd, 'tools/tool'))).mode & 0o777).toBe(0o755)
})

test('line ends and the byte-order mark stay, also where line ends are mixed', async () => {
  await writeFiles({ file: '\uFEFFa\r\nb\r\nc\nd' })
  await apply('*** Update File: file\n a\n-b\n+x\n+y\n c\n d\n+e')
  // Two of the three line ends are `\r\n`, so the added lines get that. `c` keeps its own `\n`.
  // `d` had no end as the last line and receives `\r\n` now that `e` follows it.
  await expect(readFiles()).resolves.toEqual({ file: '\uFEFFa\r\nx\r\ny\r\nc\nd\r\ne' })
})

test.each([
  [
    'a hunk that fits nowhere',
    '*** Update File: b\n@@\n b\n@@\n-x\n+y',
    'b: hunk 2: its lines were not found\nContext:\n',
  ],
  ['an overlapping hunk', '*** Update File: b\n-b\n-c\n@@\n-c\n-d', 'b: currentIndex 2 > chunk.origIndex 1'],
  ['a hunk without a place', '*** Update File: b\n+x', 'hunk 1: it has no context lines'],
  ['a guessed header above an ambiguous hunk', '*** Update File: twice\n@@ fn\n-x', 'in several places'],
  ['a folder outside the session', '*** Update File: b\n*** Move to: ../b', 'está fuera del alcance'],
  ['a link that leads outside', '*** Add File: link/x\n+x', 'está fuera del alcance'],
  ['a file that would be overwritten', '*** Add File: b\n+x', 'b exists already'],
  ['a missing file', '*** Delete File: x', 'File not found: x'],
  ['a file named in two ways', '*** Update File: b\n-b\n*** Delete File: ./b', 'in several sections'],
  ['a failure while files are written', '*** Delete File: d\n*** Add File: b/x\n+x', 'EEXIST'],
  ['an unknown marker', '*** Update File: b\n-b\n*** Rename to: x', 'Invalid line: *** Rename to: x'],
])('a patch applies whole or not at all: %s', async (_, section, message) => {
  const files = { a: 'a', b: 'b\nc\nd', d: '', twice: 'x\nx' }
  await writeFiles(files)
  await symlink(root, join(cwd, 'link'))
  const patch = `*** Begin Patch
*** Update File: a
-a
+changed
*** Add File: new
+new
${section}
*** End Patch`
  await expect(apply(patch)).rejects.toThrow(message)
  // This link leads to a folder, which `readFiles` cannot read as a file.
  await rm(join(cwd, 'link'))
  await expect(readFiles()).resolves.toEqual(files)
})

test('a hunk is found when the model misspells what surrounds the change, and the report says so', async () => {
  await writeFiles({
    file: 'He said \u201Cyes\u201D \u2013 then left\n\nconst limit = 10 // seconds, see above\nlast\n',
  })
  const start = '*** Update File: file\n'
  // Straight quotes and a plain hyphen match the typographic ones at a small fuzz factor. Context
  // lines are not written back, so the file keeps its own characters.
  await expect(apply(start + ' He said "yes" - then left\n\n+new')).resolves.toMatch(
    /\nNote: Patch applied with fuzz factor 1$/,
  )
  await expect(apply(start + ' const limit = 10 // second, see above\n-last')).resolves.toMatch(/fuzz factor 100$/)
  // A changed number is refused, although the missing letter in the context line above was
  // accepted.
  await expect(apply(start + '-const limit = 15 // seconds, see above')).rejects.toThrow('1 hunk did not match')
  await expect(readFiles()).resolves.toEqual({
    file: 'He said \u201Cyes\u201D \u2013 then left\n\nnew\nconst limit = 10 // seconds, see above\n',
  })
})

test('a misquoted line is soon missed in a large file', async () => {
  const lines = Array.from({ length: 10_000 }, (_, index) => hash('sha512', `${index}`))
  await writeFiles({ file: lines.map((line) => `${line}\ndone\n`).join('') })
  const patch = `*** Update File: file\n ${lines[5_000]?.replaceAll(/[a-d]/g, '-')}\n-done`
  // Counts the processor time of this thread in microseconds, so other work on the machine matters
  // less and the limit below means two seconds.
  const before = process.threadCpuUsage()
  await expect(apply(patch)).rejects.toThrow('1 hunk did not match')
  // Comparing it letter by letter with each line takes twice as long on a fast machine.
  expect(process.threadCpuUsage(before).user).toBeLessThan(2_000_000)
})

test('a link is removed, and what it leads to stays', async () => {
  await writeFiles({ file: 'a' })
  await symlink('file', join(cwd, 'link'))
  // This link leads into the workspace but lies outside it, and deleting it would change the
  // folder where it lies.
  await symlink(cwd, join(root, 'outside'))
  await apply('*** Delete File: link')
  await expect(readFiles()).resolves.toEqual({ file: 'a' })
  await expect(apply('*** Delete File: ../outside')).rejects.toThrow('está fuera del alcance')
})

test('a file moved onto itself is changed in place', async () => {
  await writeFiles({ 'a/file': 'a' })
  // Through this link `b/file` is the same file as `a/file`. Treated as an ordinary move, it would
  // be refused because the target exists already.
  await symlink('a', join(cwd, 'b'))
  await apply('*** Update File: a/file\n*** Move to: b/file\n-a\n+b')
  await rm(join(cwd, 'b'))
  await expect(readFiles()).resolves.toEqual({ 'a/file': 'b' })
})

test('a text that is cut off in the middle is refused', async () => {
  await expect(apply('*** Begin Patch\n*** Add File: a\n+a')).rejects.toThrow('incomplete sentinels')
  await expect(apply('```\napply_patch\n```')).rejects.toThrow('names no files')
  await expect(readFiles()).resolves.toEqual({})
})
