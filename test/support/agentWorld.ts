import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionMode } from '@loomdesk/ipc'
import { expect, onTestFinished } from 'vitest'
import { isJobActive } from '../../src/main/jobs/index.ts'
import { startModelServer } from './modelServer/index.ts'
import { type ApplicationOptions, openApplication } from './openApplication.ts'
import { openTestBase } from './serviceBase.ts'
import { describeProvider, MODEL } from './sessionServices.ts'

/** The whole application but for its window, with a pretend model. */
export async function openAgentWorld(settings: object = {}, options?: ApplicationOptions) {
  const server = await startModelServer({ strict: true })
  const base = openTestBase({
    settings: { language: 'es', 'profiles.seeded': true, ...describeProvider(server.url), ...settings },
  })
  const project = join(base.root, 'project')
  mkdirSync(project)

  const open = () => openApplication(base, options)
  let run = await open()
  onTestFinished(async () => {
    // Only running jobs would outlive the test.
    for (const { id: sessionId } of await run.invoke('session:list')) {
      const jobs = await run.invoke('backgroundJob:list', { sessionId })
      if (jobs.some(isJobActive)) await run.invoke('session:delete', { sessionId })
    }
    await run.close()
    await server.close()
  })
  return {
    ...base,
    server,
    project,
    invoke: ((...request) => run.invoke(...request)) as typeof run.invoke,
    /** The sessions of the current run. */
    get sessions() {
      return run.world.sessions
    },
    get approvals() {
      return run.world.approvals
    },
    get providers() {
      return run.world.providers
    },
    get artifactStore() {
      return run.world.artifactStore
    },
    /** What people and the agent have said. */
    async readTexts(sessionId: string): Promise<string[]> {
      const messages = await run.invoke('session:readMessages', { sessionId })
      return messages.flatMap(({ content }) => {
        if (typeof content === 'string') return content || []
        return content.flatMap((block) => (block.type === 'text' && block.text ? [block.text] : []))
      })
    },
    async restart(meanwhile?: () => void): Promise<void> {
      await run.close()
      meanwhile?.()
      run = await open()
    },
    async create(mode: SessionMode = 'yolo', projectPath = project): Promise<string> {
      return (await run.invoke('session:create', { projectPath, environmentId: 'local', mode, ...MODEL })).id
    },
    /** Sends a message and waits until its turn is over. */
    async ask(sessionId: string, text: string): Promise<void> {
      const turns = (await run.invoke('session:readTurns', { sessionId })).length
      await run.invoke('session:send', { sessionId, text })
      // Not an exact number: jobs that the turn has started may begin further turns.
      await expect
        .poll(async () => (await run.invoke('session:readTurns', { sessionId })).length)
        .toBeGreaterThan(turns)
    },
    /** What the model has been asked, without the questions for titles. */
    asked: () => server.requests.filter(({ body }) => body.tools),
  }
}
