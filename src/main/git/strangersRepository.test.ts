/*
 * Plants programs in the configuration of three repositories, one inside the other, and goes
 * through the ways in which the app looks at a folder: preview, agent turns, changes, status,
 * rewind and a worktree copy. A planted program would leave a line in a trace file, so the absence
 * of that file proves that none ran. A commit at the end shows that the person's own filter does
 * work.
 */
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { createRepository, gitIn } from '../../../test/support/repository.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'

afterEach(() => vi.unstubAllEnvs())

test('no look at a folder runs what it or a repository inside of it names, and the filters of the person work', async () => {
  const { ask, create, invoke, project, root, server } = await openAgentWorld()
  const trace = join(root, 'trace')
  const settings = join(root, 'person.gitconfig')
  // The git processes started from here on take this file for the global configuration of the
  // person.
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings)
  gitIn(root, 'config', '--file', settings, 'filter.mine.clean', 'tr a-z A-Z')
  gitIn(root, 'config', '--file', settings, 'advice.addEmbeddedRepo', 'false')

  const places = ['.', 'lib', 'lib/deep'].map((place) => join(project, place))
  for (const place of places) {
    createRepository(place, {}).write({ 'a.txt': 'text\n' })
    // Git trusts no file that is newer than its index, and passes it through its filter again.
    utimesSync(join(place, 'a.txt'), 4e9, 4e9)
  }
  // The innermost repository commits first, because git refuses to add a repository that has no
  // commit yet.
  for (const [depth, place] of [...places.entries()].toReversed()) {
    gitIn(place, 'add', '--all')
    gitIn(place, 'commit', '--quiet', '--message=All')
    // Written after the commit, as the add above would otherwise run the filter and leave a trace
    // during setup. The depth in the name tells which repository was at fault.
    writeFileSync(join(place, '.git/info/attributes'), `*.txt filter=loud${depth} diff=loud\n*.md filter=mine\n`)
    const program = `echo ${depth} >> '${trace}'; cat`
    writeFileSync(
      join(place, '.git/more'),
      `[filter "loud${depth}"]\nclean = "${program}"\n[diff]\nexternal = "${program}"\n`,
    )
    gitIn(place, 'config', 'include.path', 'more')
  }

  await invoke('folder:add', { path: project })
  await invoke('worktree:preview', { projectPath: project })
  server.play({
    work: [{ call: 'run_commands', input: { commands: ['echo new > new.md; echo more >> a.txt'] } }, 'Done.'],
  })
  const sessionId = await create()
  await ask(sessionId, 'work')
  expect((await invoke('git:changes', { sessionId })).map(({ path }) => path)).toEqual(['a.txt', 'new.md'])
  await invoke('git:status', { sessionId })
  // Run count 0 is the state before the first turn, so the line "more" has to be gone from a.txt.
  await invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('text\n')
  const copy = await invoke('session:create', {
    projectPath: project,
    environmentId: 'local',
    createWorktree: true,
    worktreeBranch: 'copy',
    mode: 'yolo',
    ...MODEL,
  })
  await ask(copy.id, 'work')
  // This has to stand before the commit, which may run the planted filter on a.txt.
  expect(existsSync(trace)).toBe(false)
  // A commit is the person's own, and runs all that it would run in a terminal.
  const { hash } = await invoke('git:commit', { sessionId: copy.id, message: 'New' })
  // The turn wrote "new", and the filter for *.md made capitals of it.
  expect(gitIn(project, 'show', `${hash}:new.md`)).toBe('NEW')
})
