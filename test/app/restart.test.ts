/*
 * Checks what becomes of work that is under way when the application ends, or when a second
 * process steps in. The first test brings four conversations into different states, ends the
 * application with a signal, and compares the list and the conversation in the page after the next
 * start. In the second, another process on the same data folder may read a running workflow and
 * delete its session, but not pause it. prepareComputer gives both the same beginning: a scripted
 * model, a running application and an empty project folder.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { type Scripts, startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('after a restart, the list and the conversations tell what happened, and what waited is sent with one press', async () => {
  const { computer, application, projectPath } = await prepareComputer({
    'good morning': ['Good morning.'],
    'good evening': ['Good evening.'],
    'tell me a story': [['Once upon a time', { wait: Infinity }]],
    'and then': ['They lived happily.'],
    'the end': ['The end.'],
    'count the files': [[{ call: 'run_commands', input: { commands: ['ls | wc -l'] } }]],
  })
  const send = (sessionId: string, text: string) =>
    ask(application, 'session:send', { sessionId, text, clientMessageId: text })
  // The text is title, message and message id in one, which works because each text is used only
  // once.
  const begin = async (text: string) => {
    const { id } = await ask(application, 'session:create', { projectPath, environmentId: 'local', title: text })
    await send(id, text)
    return id
  }
  const hasState = (sessionId: string, state: string) =>
    expect.poll(async () => (await ask(application, 'session:get', { sessionId }))?.state).toBe(state)
  const read = [await begin('Good morning'), await begin('Good evening')]
  for (const sessionId of read) {
    // Marked as reviewed only when the answer is complete. That is why these two have nothing
    // pending after the restart.
    await hasState(sessionId, 'idle')
    await ask(application, 'session:markReviewed', { sessionId })
  }
  const asking = await begin('Count the files')
  // The session has no mode given, so its command waits for a yes that never comes.
  await hasState(asking, 'waiting_approval')
  // The application will wait a moment for the answer before it ends.
  const job = { name: 'Build', command: 'make', kind: 'local' } as const
  ask(application, 'backgroundJob:start', { sessionId: asking, ...job }).catch(() => {})
  const readRequests = () => ask(application, 'session:snapshot', { sessionId: asking })
  // One request is for the agent's command and one for the background job.
  await expect.poll(async () => (await readRequests()).active.approvals).toHaveLength(2)
  const story = await begin('Tell me a story')
  const readStory = () => ask(application, 'session:snapshot', { sessionId: story })
  // The words have arrived but the answer never ends, so the turn is cut off in the middle by the
  // signal.
  await expect.poll(async () => (await readStory()).active.turn?.blocks).toMatchObject([{ text: 'Once upon a time' }])
  // Both are sent during an open turn and have to wait. They are the two messages that the page
  // counts after the restart.
  await send(story, 'And then?')
  await send(story, 'The end?')
  // Read before the signal, since the restart must not change the order.
  const order = (await ask(application, 'session:list')).map(({ id }) => id)
  application.process.kill('SIGTERM')
  // Nobody waits for that before they open it again.
  const restarted = await computer.start()
  // The signal lets the application end in good order, with code 0, even though a new one has
  // started on the same data meanwhile.
  expect(await application.ended()).toBe(0)

  const sessions = await ask(restarted, 'session:list')
  expect(sessions.map(({ id }) => id)).toEqual(order)
  // The latest comes first. Work that was cut off is marked as interrupted and wants a look, while
  // the two that were read stay as they were.
  expect(sessions.map(({ id, state, pendingReview }) => [id, state, pendingReview])).toEqual([
    [story, 'interrupted', true],
    [asking, 'interrupted', true],
    [read[1], 'idle', false],
    [read[0], 'idle', false],
  ])
  const page = restarted.page!
  await page.getByText('Once upon a time').waitFor()
  await page.getByText('Stopped when LoomDesk was closed').waitFor()
  await page.getByText('2 messages wait for the agent').waitFor()
  // One press sends both messages, and each gets the answer of its own script.
  await page.getByRole('button', { name: 'Send now' }).click()
  await page.getByText('They lived happily.').waitFor()
  await page.getByText('The end.').waitFor()
})

test('a session with a workflow that is deleted from a second process stops at once', async () => {
  // The key is taken from the objective of the workflow's step, as no message is sent in this
  // test. The shell replaces $PWD, so the full path stands in the command line of `tail`, and
  // listProcesses can find it by that path.
  const { computer, application, projectPath } = await prepareComputer({
    'objective: watch the file': [[{ call: 'run_commands', input: { commands: ['tail -f $PWD/watched.txt'] } }]],
  })
  const log = join(projectPath, 'watched.txt')
  // The file must be there first, or `tail` would end at once.
  writeFileSync(log, '')
  const { id: sessionId } = await ask(application, 'session:create', {
    projectPath,
    environmentId: 'local',
    mode: 'yolo',
  })
  const step = { id: 'watch', kind: 'inspect', objective: 'Watch the file', maxIterations: 5 } as const
  const workflow = { id: 'watch', version: 1, name: 'Watch', profileId: 'session', modelId: 'session', steps: [step] }
  await ask(application, 'workflow:save', workflow)
  const { runId } = await ask(application, 'workflow:run', { sessionId, workflowId: 'watch', version: 1 })
  const isWatched = () => computer.listProcesses(log).length > 0
  await expect.poll(isWatched).toBe(true)

  // A second computer on the data folder of the first, so both processes see the same sessions.
  const otherComputer = new Computer({ onTestFinished }, computer.dataDir)
  otherComputer.useStandInBrowser()
  const other = await otherComputer.start()
  expect(await ask(other, 'session:list')).toMatchObject([{ id: sessionId, state: 'running' }])
  expect(await ask(other, 'workflow:run:list', { sessionId })).toMatchObject([{ runId, status: 'running' }])
  // The run belongs to the first process, so the second is refused.
  await expect(ask(other, 'workflow:run:pause', { sessionId, runId })).rejects.toThrow('Another LoomDesk process')
  // Not awaited yet: first the command has to stop, which the first process had started, and then
  // the answer is looked at.
  const deletion = ask(other, 'session:delete', { sessionId })
  await expect.poll(isWatched, { timeout: 30_000 }).toBe(false)
  expect(await deletion).toEqual({ failures: [] })
  // The page of the first process must notice too that the session is gone.
  await expect.poll(() => application.page!.getByText('Watch the file').count()).toBe(0)
})

/** A computer with the application, a model that plays the scripts, and a project. */
async function prepareComputer(scripts: Scripts) {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // The scripts are in place before the application starts, so no request can come too early for
  // them.
  server.play(scripts)
  const computer = new Computer()
  const projectPath = join(computer.folder, 'shop')
  mkdirSync(projectPath)
  const application = await computer.start()
  await connectModels(application, server.url)
  return { computer, application, projectPath }
}
