/*
 * Runs the verified patch functions against a real repository: inspect a folder, commit exactly
 * what was found, complete a commit that was cut short, and take one back. The tests change files,
 * index, branch or lock between these steps and check both the refusal and what is left in place.
 * Each test starts with a new repository of three committed files.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { gitService } from './index.ts'

let folder: string
let repository: ReturnType<typeof createRepository>
beforeEach(() => {
  folder = useFolder()
  repository = createRepository(folder, { 'a.txt': 'one\n', 'old.txt': 'same\n', 'z.txt': 'one\n' })
})

const git = (...args: string[]) => repository.git(...args)
const status = () => git('status', '--short')
const read = (name: string) => readFileSync(join(folder, name), 'utf8')

/**
 * Gives the findings the names that a commit or resume request expects, so that tests can spread
 * them into one.
 */
async function inspect() {
  const { verifiedHeadSha, verifiedTreeSha, paths, patch } = await gitService.inspectVerifiedPatch(folder)
  return { expectedHead: verifiedHeadSha, expectedTree: verifiedTreeSha, paths, expectedPatch: patch }
}

test('What was checked is committed as it was, with what is staged, new, renamed or gone, and can be taken back', async () => {
  // One change is staged, one is not and one file is new. The space and the ñ check that paths
  // survive, since git quotes unusual names in its plain output.
  repository.write({ 'a.txt': 'two\n', 'z.txt': 'two\n', 'new ñ.txt': 'new\n' })
  git('add', 'a.txt')
  renameSync(join(folder, 'old.txt'), join(folder, 'renamed.txt'))
  git('add', 'old.txt', 'renamed.txt')
  const found = await gitService.inspectVerifiedPatch(folder)
  // The rename counts as two paths, which makes five. The lines are two for a.txt, two for z.txt,
  // one for the new file and none for the rename: 2 + 2 + 1 + 0 = 5.
  expect(found).toMatchObject({
    paths: ['a.txt', 'new ñ.txt', 'old.txt', 'renamed.txt', 'z.txt'],
    changedFiles: 5,
    changedLines: 5,
    patchBytes: Buffer.byteLength(found.patch),
    untrackedPaths: ['new ñ.txt'],
  })
  expect(found.patch.indexOf('b/a.txt')).toBeLessThan(found.patch.indexOf('b/z.txt'))

  const request = await inspect()
  const { hash } = await gitService.commitVerifiedPatch(folder, { ...request, message: 'Mend\n\nBoth files' })
  expect([git('rev-parse', 'HEAD'), status(), git('log', '-1', '--format=%B')]).toEqual([
    hash,
    '',
    'Mend\n\nBoth files',
  ])
  expect(git('show', '--name-only', '--format=', '--no-renames').split('\n')).toHaveLength(5)

  await gitService.undoCommit(folder, { committedHead: hash, previousHead: request.expectedHead })
  // The index holds the previous commit again, so nothing is staged, while the files keep their
  // new text.
  expect([git('rev-parse', 'HEAD'), git('diff', '--cached')]).toEqual([request.expectedHead, ''])
  expect(read('a.txt')).toBe('two\n')
})

// Each case has a part of the expected error, which is also its title, then what happens after the
// check, then a status line that must survive. In the last case a.txt ends up as it was checked,
// and the moved HEAD alone is the reason to refuse.
test.each([
  ['unrelated staged index', () => (repository.write({ 'other.txt': '' }), git('add', 'other.txt')), 'A  other.txt'],
  ['patch changed after verification', () => repository.write({ 'a.txt': 'three\n' }), ' M a.txt'],
  [
    'HEAD changed after verification',
    () => (git('stash'), repository.commit({ 'b.txt': '' }), git('stash', 'pop')),
    ' M a.txt',
  ],
])('What others do after the check is left alone: %s', async (reason, act, left) => {
  repository.write({ 'a.txt': 'two\n' })
  const request = await inspect()
  act()
  // Read after the act, because one of the cases makes a commit itself.
  const head = git('rev-parse', 'HEAD')
  await expect(gitService.commitVerifiedPatch(folder, { ...request, message: 'x' })).rejects.toThrow(reason)
  expect(git('rev-parse', 'HEAD')).toBe(head)
  // The space in front lets " M a.txt" match even when trimming has taken the first character of
  // the output.
  expect(` ${status()}`).toContain(left)
})

test('A commit that was only prepared is completed, and no second one is made', async () => {
  repository.write({ 'a.txt': 'two\n' })
  const request = await inspect()
  let prepared = { commit: '', recoveryToken: '' }
  const onPrepared = (commit: string, recoveryToken: string) => {
    prepared = { commit, recoveryToken }
    // Failing here stops the work after the commit object is made and before the branch moves, as
    // a crash would.
    throw new Error('The journal is full.')
  }
  await expect(gitService.commitVerifiedPatch(folder, { ...request, message: 'x', onPrepared })).rejects.toThrow(
    'The journal is full.',
  )
  expect(git('rev-parse', 'HEAD')).toBe(request.expectedHead)

  const indexPath = join(folder, '.git/index')
  // Kept from before the branch moves, to be put back later as the outdated index.
  const index = readFileSync(indexPath)
  const resume = () => gitService.resumePreparedCommit(folder, { ...request, ...prepared })
  // HEAD is still the old one, so this takes the files in again and compares the tree with that of
  // the prepared commit.
  expect(await resume()).toEqual({ hash: prepared.commit })
  expect([git('rev-parse', 'HEAD'), status()]).toEqual([prepared.commit, ''])

  // The process died when the branch had moved, and the index not yet.
  writeFileSync(indexPath, index)
  writeFileSync(`${indexPath}.lock`, 'of another program')
  await expect(resume()).rejects.toThrow('foreign index lock')
  // The lock is refused before the cleanup could apply to it, so the file of the other program
  // stays.
  expect(read('.git/index.lock')).toBe('of another program')
  await expect(
    gitService.undoCommit(folder, { committedHead: prepared.commit, previousHead: request.expectedHead }),
  ).rejects.toThrow('while the Git index is in use')
  // With its own token in the lock, the resume takes it over. HEAD is the prepared commit already,
  // so only the index is brought up to it.
  writeFileSync(`${indexPath}.lock`, `loom-prci:${prepared.recoveryToken}\n`)
  await resume()
  expect(status()).toBe('')
  rmSync(`${indexPath}.lock`, { force: true })
})

test('A commit is not taken back when something has followed it', async () => {
  const previousHead = git('rev-parse', 'HEAD')
  repository.commit({ 'a.txt': 'two\n' })
  const committedHead = git('rev-parse', 'HEAD')
  repository.write({ 'a.txt': 'three\n' })
  git('add', 'a.txt')
  const undo = () => gitService.undoCommit(folder, { committedHead, previousHead })
  // HEAD still matches here, but the staged "three" gives the index another tree than the commit
  // has.
  await expect(undo()).rejects.toThrow('because the index changed')
  repository.commit({})
  // HEAD is compared before the index, so this is now the error that comes.
  await expect(undo()).rejects.toThrow('because HEAD changed')
  expect(status()).toBe('')
})
