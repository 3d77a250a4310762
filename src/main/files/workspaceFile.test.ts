/*
 * Runs reading, saving, previewing and listing against real files in a folder made anew for each
 * test. Most tests read a file, change the disk or the text, and save with the digest of that
 * reading, which decides whether the save goes through. The rest check what is refused or cut
 * short.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, linkSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FileReading } from '@loomdesk/ipc/areas/fs'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { listFolder } from './listFolder.ts'
import { readAttachmentPreview, readWorkspaceFile, writeWorkspaceFile } from './workspaceFile.ts'

/**
 * Lies one level above `root`, so that tests can put things outside the workspace and still within
 * the test's own folder.
 */
let base: string
let root: string
const at = (path: string) => join(root, path)

beforeEach(() => {
  base = useFolder()
  root = join(base, 'shop')
  mkdirSync(root)
})

/**
 * A digest of null says that the file is expected not to exist yet.
 */
type Origin = Pick<FileReading, 'content' | 'encoding'> & { digest: string | null }

/** Saves a file as an editor does that changes one word. */
function save(path: string, { content, encoding, digest }: Origin, [from, to]: [string, string]): string {
  return writeWorkspaceFile(root, path, { content: content.replace(from, to), encoding, digest })
}

test.each([
  ['UTF-8 with a byte-order mark', '\uFEFFaño\r\nzwei\r\n', 'utf-8'],
  ['UTF-16', '\uFEFFaño\r\nzwei\r\n', 'utf16le'],
  ['Latin-1', 'año\nzwei\n', 'latin1'],
] as const)('a file in %s keeps everything but the word that was changed', async (_, text, encoding) => {
  writeFileSync(at('a.txt'), text, encoding)
  const reading = await readWorkspaceFile(root, 'a.txt')
  // The byte-order mark is not part of the content. It travels in `encoding.bom`, and saving has
  // to put it back for the last comparison to hold.
  expect(reading).toMatchObject({ content: text.replace('\uFEFF', ''), binary: false, truncated: false })
  save('a.txt', reading, ['zwei', 'drei'])
  expect(readFileSync(at('a.txt'), encoding)).toBe(text.replace('zwei', 'drei'))
})

test('a text never becomes what its file cannot hold', async () => {
  writeFileSync(at('a.txt'), 'año', 'latin1')
  const reading = await readWorkspaceFile(root, 'a.txt')
  // Encoding comes before the write, so the failure leaves the file as it was.
  expect(() => save('a.txt', reading, ['a', '語'])).toThrow('the encoding of the file lacks')
  expect(readFileSync(at('a.txt'), 'latin1')).toBe('año')
})

test('saving never takes away what somebody else has written or deleted meanwhile', async () => {
  writeFileSync(at('a.txt'), 'one')
  const reading = await readWorkspaceFile(root, 'a.txt')
  writeFileSync(at('a.txt'), 'theirs')
  expect(() => save('a.txt', reading, ['one', 'mine'])).toThrow('has changed since it was read')
  rmSync(at('a.txt'))
  expect(() => save('a.txt', reading, ['one', 'mine'])).toThrow('has been deleted since it was read')

  // The same null digest works once: the first save creates the file and its folder, and the
  // second one finds a file where none was expected.
  const nothing = { ...reading, digest: null }
  const digest = save('new/a.txt', nothing, ['one', 'mine'])
  // The digest that a save answers equals that of a fresh reading, so an editor can save again
  // without reading.
  expect(await readWorkspaceFile(root, 'new/a.txt')).toMatchObject({ content: 'mine', digest })
  expect(() => save('new/a.txt', nothing, ['one', 'two'])).toThrow('has changed')
})

test('a saved file keeps its permissions, its other names and the links to it', async () => {
  writeFileSync(at('run.sh'), 'echo one')
  chmodSync(at('run.sh'), 0o755)
  // A hard link shares the file itself. Putting a new file in the place of `run.sh` would leave
  // `twin.sh` with the old text.
  linkSync(at('run.sh'), at('twin.sh'))
  symlinkSync('run.sh', at('link.sh'))
  save('link.sh', await readWorkspaceFile(root, 'link.sh'), ['one', 'two'])
  expect(readFileSync(at('twin.sh'), 'utf8')).toBe('echo two')
  expect(statSync(at('run.sh')).mode & 0o777).toBe(0o755)
  // The exact list also shows that saving leaves no temporary file behind.
  expect((await listFolder(root, '')).map(({ name }) => name)).toEqual(['link.sh', 'run.sh', 'twin.sh'])
})

test('nobody reads or writes outside the folder, neither by a path nor through a link', async () => {
  writeFileSync(join(base, 'secret'), 'secret')
  // Begins with the name of the root, so a plain comparison of the first letters would take it for
  // a folder inside.
  mkdirSync(join(base, 'shop-evil'))
  symlinkSync(base, at('out'))
  // Its target does not exist, yet writing through the link would create a file outside.
  symlinkSync(join(base, 'new'), at('dangling'))
  const encoding = { name: 'utf-8', bom: false } as const
  for (const path of ['../secret', join(base, 'secret'), '../shop-evil/a', 'out/secret', 'dangling']) {
    const outside = 'is outside the session workspace'
    await expect(readWorkspaceFile(root, path)).rejects.toThrow(outside)
    expect(() => writeWorkspaceFile(root, path, { content: '', encoding, digest: null })).toThrow(outside)
  }
  await expect(listFolder(root, 'out')).rejects.toThrow('is outside the session workspace')
  // Both links lead outside, so neither is listed.
  expect(await listFolder(root, '')).toEqual([])
})

test('what is no text, or too much of it, is never given to an editor as one', async () => {
  const picture = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk', 'base64')
  writeFileSync(at('a.png'), picture)
  // Without a zero byte it passes the binary check, and it is no valid UTF-8. Read as Latin-1, its
  // control characters give it away.
  writeFileSync(at('a.pdf'), '%PDF-1.4\n%âãÏÓ\n\u0001\u0002', 'latin1')
  for (const path of ['a.png', 'a.pdf']) {
    expect(await readWorkspaceFile(root, path)).toMatchObject({ content: '', binary: true, truncated: false })
  }
  expect(await readAttachmentPreview(root, 'a.png')).toMatchObject({ mediaType: 'image/png', bytes: picture.length })
  // Refused by its extension, before the file is opened.
  await expect(readAttachmentPreview(root, 'a.pdf')).rejects.toThrow('is not a previewable image')

  // These are 15,000,000 bytes, above the limit of 10,485,760.
  writeFileSync(at('a.log'), 'line\n'.repeat(3e6))
  const { content, truncated } = await readWorkspaceFile(root, 'a.log')
  expect(truncated).toBe(true)
  expect(content.length).toBeLessThan(15e6)
})

test('the first lines of a long text come by themselves on request', async () => {
  // Each line takes 5 bytes, as `ñ` takes two. The first 16,384 bytes hold 3,276 lines and 4 bytes
  // of the next, which is dropped because its line break is missing.
  writeFileSync(at('a.txt'), 'año\n'.repeat(50_000))
  const reading = await readWorkspaceFile(root, 'a.txt', { beginning: true })
  expect(reading).toMatchObject({ truncated: false, isBeginning: true })
  expect(reading.content).toMatch(/^(año\n)+$/)
  writeFileSync(at('a.txt'), 'año\n')
  // A file that fits into the beginning is read whole, so it carries no `isBeginning` and keeps
  // its real encoding.
  expect(await readWorkspaceFile(root, 'a.txt', { beginning: true })).toEqual(await readWorkspaceFile(root, 'a.txt'))
})

// Opening a pipe to read normally waits for a writer. Without `O_NONBLOCK` this would hang instead
// of failing.
test.skipIf(process.platform === 'win32')('a pipe is refused at once', async () => {
  execFileSync('mkfifo', [at('pipe')])
  await expect(readWorkspaceFile(root, 'pipe')).rejects.toThrow('is not a file')
})

test('a folder lists its folders first, in the order in which people count, and without what is never theirs', async () => {
  for (const name of ['node_modules', 'src', '.git']) mkdirSync(at(name))
  for (const name of ['a10.ts', 'a9.ts', '.env', 'src/b.ts']) writeFileSync(at(name), '')
  // Compared letter by letter, `a10.ts` would come before `a9.ts`. Names with a dot are listed
  // unless they are among the ignored ones.
  expect(await listFolder(root, '')).toEqual([
    { name: 'src', path: 'src', isFolder: true },
    ...['.env', 'a9.ts', 'a10.ts'].map((name) => ({ name, path: name, isFolder: false })),
  ])
  // The path counts from the root, not from the listed folder, so it can be passed on to a reading
  // as it is.
  expect(await listFolder(root, 'src')).toEqual([{ name: 'b.ts', path: 'src/b.ts', isFolder: false }])
})
