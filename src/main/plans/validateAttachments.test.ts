/*
 * Checks the attachments of a plan edit against real files and links: which spellings fall
 * together as one path, and with which reason each bad path is refused.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { validateAttachmentOps } from './validateAttachments.ts'

/** A project that is reached by a link, and a file beside it. */
function createProject(): string {
  const folder = useFolder()
  mkdirSync(join(folder, 'real/docs'), { recursive: true })
  for (const file of ['real/docs/a.png', 'secret.png']) writeFileSync(join(folder, file), 'x')
  symlinkSync(join(folder, 'secret.png'), join(folder, 'real/innocent.png'))
  // The tests open the project through this link. Comparing its unresolved path with a resolved
  // file would refuse even `docs/a.png`.
  symlinkSync(join(folder, 'real'), join(folder, 'project'), 'dir')
  return join(folder, 'project')
}

const attach = (folder: string, ...attachments: string[]) =>
  validateAttachmentOps(folder, [{ op: 'update', id: 'a', attachments }])

test('a file that is named in several ways is attached once', async () => {
  // No folder `x` exists, which does no harm: the path is normalized as text before the disk is
  // asked.
  const edits = await attach(createProject(), ' docs/./a.png', 'docs/a.png', 'x/..//docs/a.png')
  expect(edits).toEqual([{ op: 'update', id: 'a', attachments: ['docs/a.png'] }])
})

test.each([
  ['  ', 'path is empty'],
  ['/etc/passwd', 'is an absolute path'],
  [String.raw`C:\a.png`, 'is an absolute path'],
  [String.raw`docs\a.png`, 'uses "\\"'],
  ['docs/../../secret.png', 'points outside the project'],
  ['innocent.png', 'secret.png", outside the project'],
  ['docs', 'is a directory, not a file'],
  ['docs/b.png', 'does not exist in the project'],
])('%j is refused with its reason', async (path, reason) => {
  // The good path beside the bad one shows that a single failure rejects the whole edit.
  await expect(attach(createProject(), 'docs/a.png', path)).rejects.toThrow(reason)
})
