import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionMode } from '@loomdesk/ipc'
import { onTestFinished } from 'vitest'
import { openApprovals } from '../../src/main/approvals/index.ts'
import { openFolders } from '../../src/main/folders/index.ts'
import { openInstructions } from '../../src/main/instructions/index.ts'
import { openJobs } from '../../src/main/jobs/index.ts'
import { openMonitors } from '../../src/main/monitors/index.ts'
import { openProviders } from '../../src/main/providers/index.ts'
import { createMemorySecretStore } from '../../src/main/secrets/index.ts'
import { openSessions } from '../../src/main/sessions/index.ts'
import { connectWindow } from './connectWindow.ts'
import { startModelServer } from './modelServer/index.ts'
import { openTestBase } from './serviceBase.ts'

/** Sessions whose agents have instructions, jobs and monitors, with a pretend model. */
export async function openAgentWorld(settings: object = {}) {
  const server = await startModelServer({ strict: true })
  const account = {
    id: 'a',
    type: 'openai-compatible',
    name: 'A',
    baseUrl: server.url,
    models: ['pretend-large'],
    // Each turn costs something, which changes its session once more.
    modelPricing: { 'pretend-large': { pricing: { input: 1, output: 1 } } },
  }
  const base = openTestBase({ settings: { providers: [account], ...settings } })
  const project = join(base.root, 'project')
  mkdirSync(project)

  function open() {
    const providers = openProviders({ ...base, secrets: createMemorySecretStore() })
    const instructions = openInstructions({ ...base, getSessions: () => sessions.manager })
    const approvals = openApprovals({
      ...base,
      listSkillFolders: instructions.listOwnSkillFolders,
      sessions: {
        getSession: (id) => sessions.manager.store.rawRecord(id),
        setPendingApproval: (id, pending) => sessions.manager.changes.setPendingApproval(id, pending),
      },
    })
    const { store: folders } = openFolders({ ...base, listSessionFolders: () => [] })
    const sessions = openSessions({ ...base, providers: providers.store, approvals: approvals.gate, folders })
    const jobs = openJobs({
      ...base,
      sessions: sessions.manager,
      approvals: approvals.gate,
      listSecrets: () => providers.store.listApiKeys(),
      resolveRemoteHost: (host, remoteCwd) => ({ host, remoteCwd }),
    })
    const monitors = openMonitors({ ...base, sessions: sessions.manager, approvals: approvals.gate, jobs })
    const services = [approvals, instructions, jobs, monitors]
    sessions.startEngine(services.map(({ sessionModule }) => sessionModule))
    void jobs.start()
    void monitors.start()
    const invoke = connectWindow({
      ...sessions.channels,
      ...instructions.channels,
      ...jobs.channels,
      ...monitors.channels,
    })
    return {
      invoke,
      async close(): Promise<void> {
        await sessions.dispose()
        monitors.dispose()
        jobs.dispose()
      },
    }
  }

  const runs = [open()]
  const current = () => runs.at(-1)!
  onTestFinished(async () => {
    for (const { id } of await current().invoke('session:list')) {
      await current().invoke('session:delete', { sessionId: id })
    }
    await current().close()
    await server.close()
  })
  return {
    ...base,
    server,
    project,
    invoke: ((...request) => current().invoke(...request)) as ReturnType<typeof open>['invoke'],
    /** What people and the agent have said. */
    async readTexts(sessionId: string): Promise<string[]> {
      const messages = await current().invoke('session:readMessages', { sessionId })
      return messages.flatMap(({ content }) => {
        if (typeof content === 'string') return content || []
        return content.flatMap((block) => (block.type === 'text' && block.text ? [block.text] : []))
      })
    },
    async restart(): Promise<void> {
      await current().close()
      runs.push(open())
    },
    async create(mode: SessionMode = 'yolo'): Promise<string> {
      const model = { providerId: 'a', modelId: 'pretend-large' }
      const session = { projectPath: project, environmentId: 'local', mode, ...model }
      return (await current().invoke('session:create', session)).id
    },
    /** What the model has been asked, without the questions for titles. */
    asked: () => server.requests.filter(({ body }) => body.tools),
  }
}
