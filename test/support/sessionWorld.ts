/*
 * Joins a pretend model server, the session services and one service under test into a world that
 * a test drives through `invoke`. The model server starts first, because its address goes into the
 * settings that the base is opened with.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionMode } from '@loomdesk/ipc'
import { expect, onTestFinished } from 'vitest'
import type { ApprovalGate } from '../../src/main/approvals/index.ts'
import type { Service, ServiceBase } from '../../src/main/service/index.ts'
import type { SessionManager } from '../../src/main/sessions/index.ts'
import { connectWindow } from './connectWindow.ts'
import { startModelServer } from './modelServer/index.ts'
import { openTestBase } from './serviceBase.ts'
import { describeProvider, MODEL, openSessionServices } from './sessionServices.ts'

type ServiceNeeds = ServiceBase & { sessions: SessionManager; approvals: ApprovalGate }

/** Sessions with a pretend model, and one service that works with them. */
export async function openSessionWorld(openService: (needs: ServiceNeeds) => Service) {
  const server = await startModelServer({ strict: true })
  const base = openTestBase({ settings: describeProvider(server.url) })
  const project = join(base.root, 'project')
  mkdirSync(project)

  const { approvals, sessions } = openSessionServices(base)
  const service = openService({ ...base, sessions: sessions.manager, approvals: approvals.gate })
  // The engine starts last, since it takes the service's session module, and the service itself
  // needs the session manager and the approval gate. A service without such a module adds nothing.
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
      return (await invoke('session:create', { projectPath, environmentId: 'local', mode, ...MODEL })).id
    },
    /** Sends a message and waits until its turn is over. */
    async ask(sessionId: string, text: string): Promise<void> {
      // Counted before sending, so that a quick turn is not taken for an old one. With two turns
      // before, the poll waits for exactly three, so a session should have one `ask` at a time.
      const turns = (await invoke('session:readTurns', { sessionId })).length
      await invoke('session:send', { sessionId, text })
      await expect.poll(async () => (await invoke('session:readTurns', { sessionId })).length).toBe(turns + 1)
    },
  }
}
