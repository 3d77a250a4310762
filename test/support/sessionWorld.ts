import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionMode } from '@loomdesk/ipc'
import { expect, onTestFinished } from 'vitest'
import { openApprovals } from '../../src/main/approvals/index.ts'
import { openFolders } from '../../src/main/folders/index.ts'
import { openProviders } from '../../src/main/providers/index.ts'
import { createMemorySecretStore } from '../../src/main/secrets/index.ts'
import type { Service, ServiceBase } from '../../src/main/service/index.ts'
import { openSessions, type SessionManager } from '../../src/main/sessions/index.ts'
import { connectWindow } from './connectWindow.ts'
import { startModelServer } from './modelServer/index.ts'
import { openTestBase } from './serviceBase.ts'

const MODEL = 'pretend-large'

/** Sessions with a pretend model, and one service that works with them. */
export async function openSessionWorld(openService: (needs: ServiceBase & { sessions: SessionManager }) => Service) {
  const server = await startModelServer({ strict: true })
  const modelPricing = { [MODEL]: { pricing: { input: 1, output: 1 } } }
  const account = { id: 'a', type: 'openai-compatible', name: 'A', baseUrl: server.url, models: [MODEL], modelPricing }
  const base = openTestBase({ settings: { providers: [account] } })
  const project = join(base.root, 'project')
  mkdirSync(project)

  const providers = openProviders({ ...base, secrets: createMemorySecretStore() })
  const approvals = openApprovals({
    ...base,
    sessions: {
      getSession: (id) => sessions.manager.store.rawRecord(id),
      setPendingApproval: (id, pending) => sessions.manager.changes.setPendingApproval(id, pending),
    },
  })
  const { store: folders } = openFolders({ ...base, listSessionFolders: () => [] })
  const sessions = openSessions({ ...base, providers: providers.store, approvals: approvals.gate, folders })
  const service = openService({ ...base, sessions: sessions.manager })
  sessions.startEngine([approvals.sessionModule, ...(service.sessionModule ? [service.sessionModule] : [])])
  const invoke = connectWindow({ ...sessions.channels, ...service.channels })
  onTestFinished(async () => {
    await sessions.dispose()
    await service.dispose?.()
    await server.close()
  })
  return {
    ...base,
    server,
    project,
    invoke,
    async create(projectPath = project, mode: SessionMode = 'yolo'): Promise<string> {
      const model = { providerId: account.id, modelId: MODEL }
      return (await invoke('session:create', { projectPath, environmentId: 'local', mode, ...model })).id
    },
    /** Sends a message and waits until its turn is over. */
    async ask(sessionId: string, text: string): Promise<void> {
      const turns = (await invoke('session:readTurns', { sessionId })).length
      await invoke('session:send', { sessionId, text })
      await expect.poll(async () => (await invoke('session:readTurns', { sessionId })).length).toBe(turns + 1)
    },
  }
}
