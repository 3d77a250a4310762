/*
 * Runs `replaceFiles` against real git repositories and makes it fail, by a file saved after the
 * capture or by a rejecting `follow`. The tests keep a `target` state, change the files, keep a
 * `before` state and then undo. Since `follow` runs once the files are back, it is where the
 * target is checked; after the rejection the folder itself shows what was restored.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { replaceFiles } from './replaceFiles.ts'
import { WorkspaceHistory } from './workspaceHistory.ts'

test('when files cannot be put back, all stay as they are, with what somebody has just saved', async () => {
  const folder = useFolder()
  execFileSync('git', ['init', '--quiet', folder])
  const workspace = new WorkspaceHistory({ folder, sessionId: 's', root: join(folder, '.git', 'own') })
  const write = (files: Record<string, string>) =>
    Object.entries(files).forEach(([name, text]) => writeFileSync(join(folder, name), text))
  const read = () =>
    Object.fromEntries(
      readdirSync(folder)
        .filter((name) => name !== '.git')
        .map((name) => [name, readFileSync(join(folder, name), 'utf8')]),
    )

  // Git pathspecs take the star in `a*` for a wildcard, so this name shows whether paths are taken
  // literally.
  write({ 'a*': 'old', b: 'old', gone: 'old' })
  const target = await workspace.keep(await workspace.capture(), 'target')
  rmSync(join(folder, 'gone'))
  const present = { 'a*': 'changed', b: 'changed', new: 'changed' }
  write(present)
  const tree = await workspace.capture()
  const before = await workspace.keep(tree, 'before')

  // `tree` still holds `b` as "changed". In the rollback `b` matches neither `before` nor
  // `target`, so it counts as somebody else's and is not restored.
  write({ b: 'saved by somebody' })
  await expect(replaceFiles(workspace, tree, { before, target })).rejects.toThrow(/b/)
  expect(read()).toEqual({ ...present, b: 'saved by somebody' })

  write(present)
  // By now `gone` is back and `new` is removed. The file `own` differs from `before` but is not
  // among the paths of the undo, so the rollback leaves it.
  const follow = () => {
    expect(read()).toEqual({ 'a*': 'old', b: 'old', gone: 'old' })
    write({ own: 'saved by somebody' })
    return Promise.reject(new Error('The disk is full.'))
  }
  // The files were written anew, so a fresh capture is needed; `before` still describes their
  // contents.
  const replacing = replaceFiles(workspace, await workspace.capture(), { before, target }, follow)
  await expect(replacing).rejects.toThrow('The disk is full.')
  expect(read()).toEqual({ ...present, own: 'saved by somebody' })
})

test('a file and a folder that have taken the place of each other are put back, as closed as they were', async () => {
  const folder = useFolder()
  execFileSync('git', ['init', '--quiet', folder])
  const workspace = new WorkspaceHistory({ folder, sessionId: 's', root: join(folder, '.git', 'own') })
  // Both names are cleared first, because a file cannot be written where a folder of that name
  // stands. Each file holds its own path as its text, which lets `read` give the same list as
  // `fill`.
  const fill = (...names: string[]) => {
    for (const name of ['keys', 'token']) rmSync(join(folder, name), { recursive: true, force: true })
    for (const name of names) {
      mkdirSync(dirname(join(folder, name)), { recursive: true })
      writeFileSync(join(folder, name), name, { mode: 0o600 })
    }
    return names.map((name) => ({ name, mode: statSync(join(folder, name)).mode }))
  }
  const read = (files: { name: string }[]) =>
    files.map(({ name }) => ({
      name: readFileSync(join(folder, name), 'utf8'),
      mode: statSync(join(folder, name)).mode,
    }))

  const before = fill('keys/own', 'token')
  const first = await workspace.keep(await workspace.capture(), 'first')
  const after = fill('keys', 'token/own')
  const tree = await workspace.capture()
  const second = await workspace.keep(tree, 'second')
  const follow = () => {
    expect(read(before)).toEqual(before)
    return Promise.reject(new Error('The disk is full.'))
  }
  const replacing = replaceFiles(workspace, tree, { before: second, target: first }, follow)
  await expect(replacing).rejects.toThrow('The disk is full.')
  expect(read(after)).toEqual(after)
})
