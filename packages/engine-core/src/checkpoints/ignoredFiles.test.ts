/*
 * Lets an undo meet a link, a folder and a file where remembered files or their parent folder used
 * to be, and checks that it leaves all three alone.
 */
import { lstatSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { IgnoredFiles } from './ignoredFiles.ts'

test.skipIf(process.platform === 'win32')(
  'an undo writes through no link, and over no folder, that has come since',
  () => {
    const folder = useFolder()
    const [shared = '', ...paths] = ['shared', 'linked', 'emptied', 'flat/own'].map((name) => join(folder, name))
    mkdirSync(join(folder, 'flat'))
    for (const path of [shared, ...paths]) writeFileSync(path, 'old')
    const files = new IgnoredFiles(join(folder, 'store'))
    for (const path of paths) files.remember(path, 1)
    for (const path of paths) rmSync(path)
    writeFileSync(shared, 'of others')
    symlinkSync('shared', join(folder, 'linked'))
    mkdirSync(join(folder, 'emptied'))
    rmSync(join(folder, 'flat'), { recursive: true })
    writeFileSync(join(folder, 'flat'), 'new')
    // Nothing readable as a file is left at the three paths, so each is noted as removed by the
    // agent. The undo finds that state unchanged and would write "old" again, if it did not look
    // at what stands there.
    files.close(() => false)

    files.undo(1)
    expect(readFileSync(shared, 'utf8')).toBe('of others')
    expect(lstatSync(join(folder, 'emptied')).isDirectory()).toBe(true)
    expect(readFileSync(join(folder, 'flat'), 'utf8')).toBe('new')
  },
)
