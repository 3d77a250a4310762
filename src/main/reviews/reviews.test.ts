/*
 * Plays a scripted model against real sessions and a real git repository to see what a review is
 * told and what its agents may do. The first test moves one project through several states, from
 * no repository to uncommitted changes to a commit, so its steps cannot be reordered.
 */
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { useFolder } from '../../../test/support/folder.ts'
import type { ModelRequest } from '../../../test/support/modelServer/index.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { findReviewedChanges } from './reviewedChanges.ts'

const call = (name: string, input: object) => ({ call: name, input })
/**
 * Answers with the results of the last calls, which makes them readable as the final text of the
 * review.
 */
const report = ({ turns }: ModelRequest) =>
  turns
    .at(-1)
    ?.results.map(({ text }) => text)
    .join('\n') ?? ''

test('A review gets what has changed, and its agents can only look', async () => {
  const { create, invoke, project, readTexts, server } = await openAgentWorld()
  const sessionId = await create()
  const start = (scope = '') => invoke('session:startDoverOvoder', { sessionId, scope })
  await expect(start()).rejects.toThrow('DOVEROVODER_SCOPE_REQUIRED')
  const { git, write } = createRepository(project, { 'a.txt': 'one\n' })
  await expect(start()).rejects.toThrow('DOVEROVODER_NO_CHANGES')

  const tasks: string[] = []
  // Serves the review and the agent it starts alike, and tells them apart by the opening text.
  const begin = ({ turns }: ModelRequest) => {
    tasks.push(turns[0]?.text ?? '')
    if (turns[0]?.text.includes('Look for risks')) return 'I have looked.'
    return [
      call('run_commands', { commands: ['touch b.txt'] }),
      call('spawn_agent', { task: 'Write a test' }),
      call('spawn_agent', { task: 'Look for risks', readOnly: true }),
    ]
  }
  server.play({ '*': [begin, report] })
  write({ 'a.txt': 'two\n' })
  const { id, title } = await start()
  expect(title).toBe('Revisión: project')
  const answer = async () => (await readTexts(id)).at(-1)
  // The three parts follow the order of the calls: the command is refused, the agent without
  // readOnly is refused, and the other one answers. The s flag lets the dots cross line breaks.
  await expect.poll(answer, { timeout: 30_000 }).toMatch(/is read-only.+only delegates read-only.+I have looked/s)
  expect(tasks[0]).toContain('+two')
  expect(git('status', '--porcelain')).toBe('M a.txt')

  // Nothing is uncommitted, but a task of the plan has become a commit.
  await invoke('session:planUserEdit', {
    sessionId,
    ops: [{ op: 'add', id: 'a', title: 'Count to two', status: 'done', type: 'task' }],
  })
  // The message has to equal the title of the finished task, since that is how the commit is
  // found.
  git('commit', '--all', '--message', 'Count to two')
  await start()
  await expect
    .poll(() => tasks.filter((text) => text.includes('"Count to two"') && text.includes('+two')).length)
    .toBe(1)
  await start('the risks of a.txt')
  await expect.poll(() => tasks.some((text) => text.includes('\n\nthe risks of a.txt'))).toBe(true)
})

test('A task that has become the first commit of all is reviewed, too', async () => {
  const { folder } = createRepository(useFolder())
  // A first commit has no parent to compare with, yet its lines must show up as added.
  expect(await findReviewedChanges(folder, ['Change'])).toContain('+one')
})
