/*
 * Checks that a project's web server shows the files of the session it runs for, and that a
 * sign-in in the preview lasts into another session and over a killed application. The small
 * server puts the content of heading.txt and the name from its cookie into the page title, so one
 * title tells both the folder and the sign-in. `tell` sends a message, the scripted agent answers
 * it with preview_run, and the title of the only tab is compared. The recipe must be saved and the
 * sign-in allowed before the first message, and both happen through `preview:settings`.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { type Answer, startModelServer } from '../support/modelServer/index.ts'
import { createRepository } from '../support/repository.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

/** Signs everybody in who comes. Its first page is that of the folder in which it runs. */
const SERVER = `
const { readFileSync } = require('node:fs')
const server = require('node:http').createServer((request, response) => {
  const name = /who=anna/.test(request.headers.cookie ?? '') ? 'Anna' : 'Nobody'
  response.setHeader('content-type', 'text/html')
  if (request.url === '/sign-in') response.setHeader('set-cookie', 'who=anna; max-age=9999')
  response.end('<title>' + readFileSync('heading.txt') + ' ' + name + '</title>')
})
server.once('error', () => server.listen(process.argv[2], '127.0.0.1')).listen(process.argv[2], '::1')
process.stdin.on('end', () => process.exit(0)).resume()
`

/**
 * The recipe name is that of the recipe saved in the test. What the caller gives is added to it or
 * replaces it.
 */
const run = (input: object = {}): Answer => ({ call: 'preview_run', input: { recipeName: 'web', ...input } })

test('a project runs beside the conversation as its agent has changed it, also after the application was killed', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // Stands before each preview_run, so that the tool is loaded by the time it is called.
  const load: Answer = { call: 'tool_search', input: { name: 'preview_run', load: true } }
  const signedIn = { browserProfile: 'authenticated-opt-in' }
  // Only the first run goes to this address, where the server sets its cookie. The port must be
  // that of the recipe.
  const signIn = { ...signedIn, target: { url: 'http://127.0.0.1:24193/sign-in' } }
  server.play({
    change: [{ call: 'run_commands', input: { commands: ['printf New > heading.txt'] } }, load, run(signIn), 'One.'],
    look: [load, run({ ...signedIn }), 'Two.'],
    again: [load, run({ ...signedIn }), 'Three.'],
  })
  const computer = new Computer()
  const repoPath = join(computer.folder, 'shop')
  // The repository says “Old”. The first session writes “New” in its own worktree, which no other
  // session gets to see.
  createRepository(repoPath, { 'server.cjs': SERVER, 'heading.txt': 'Old' })
  let application = await computer.start()
  // A server outlives an application that is killed, and ends with one that is closed.
  onTestFinished(async () => {
    // `application` is assigned anew after the kill, so this ends the one that runs last.
    application.process.kill('SIGTERM')
    await application.ended()
  })
  await connectModels(application, server.url)
  const organization = await ask(application, 'team:activeOrganization')
  const organizationId = organization.ok ? (organization.activeOrganizationId ?? '') : ''
  const created = await ask(application, 'project:create', { organizationId, title: 'Shop', idea: 'Sell', repoPath })
  const projectId = created.ok ? created.project.id : ''
  // Each session gets a worktree of its own, under the branch name that `create` adds. With the
  // mode “yolo” the agent's commands run without a question, which nobody here would answer.
  const place = {
    projectPath: repoPath,
    environmentId: 'local',
    mode: 'yolo',
    projectId,
    createWorktree: true,
  } as const
  const create = async (worktreeBranch: string) =>
    (await ask(application, 'session:create', { ...place, worktreeBranch })).id
  const listTitles = async (sessionId: string) => {
    const { tabs } = await ask(application, 'browser:tabList', { sessionId })
    return tabs.map(({ title }) => title)
  }
  const tell = async (sessionId: string, text: string, title: string) => {
    await ask(application, 'session:send', { sessionId, text })
    // The whole list is compared, so a second tab would fail as well. Waiting for “idle” then
    // makes sure that the turn is over before the next step.
    await expect.poll(() => listTitles(sessionId)).toEqual([title])
    await expect.poll(async () => (await ask(application, 'session:get', { sessionId }))?.state).toBe('idle')
  }

  const first = await create('first')
  // The backslash keeps ${PORT} in the command as it stands, for the application to fill in; the
  // server reads it as its first argument. The quotes hold a path to Node together that has spaces
  // in it.
  const recipe = {
    version: 1,
    name: 'web',
    command: `"${process.execPath}" server.cjs \${PORT}`,
    port: 24_193,
    readiness: { urlPath: '/' },
    cleanup: 'stop-job',
  }
  await ask(application, 'preview:settings', { sessionId: first, projectId, action: 'save', name: 'web', recipe })
  await ask(application, 'preview:settings', { sessionId: first, projectId, action: 'authenticate', enabled: true })
  // Still “Nobody”: the cookie comes with this answer, so only the next request can bring it
  // along.
  await tell(first, 'change', 'New Nobody')

  await application.kill()
  application = await computer.start()
  const second = await create('second')
  // “Old” comes from the second worktree, and “Anna” from the cookie. Its max-age lets it outlive
  // the browser that received it.
  await tell(second, 'look', 'Old Anna')
  await ask(application, 'session:delete', { sessionId: first })
  // Deleting the first session must not take the second one's tab or sign-in with it.
  expect(await listTitles(second)).toEqual(['Old Anna'])
  // Taking the permission back closes the tab that was signed in.
  await ask(application, 'preview:settings', { sessionId: second, projectId, action: 'revoke' })
  expect(await listTitles(second)).toEqual([])
  // The server is stopped too, so that the last message has to start it again. It then finds the
  // same folder but no cookie, hence “Old Nobody”.
  for (const { jobId } of await ask(application, 'backgroundJob:list', { sessionId: second })) {
    await ask(application, 'backgroundJob:cancel', { jobId, sessionId: second })
  }
  await tell(second, 'again', 'Old Nobody')
})
