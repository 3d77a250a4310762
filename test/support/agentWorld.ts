import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionMode } from '@loomdesk/ipc'
import { onTestFinished } from 'vitest'
import type { AskAccountsService } from '../../src/main/account/index.ts'
import { openAgents } from '../../src/main/agents/index.ts'
import { Confirmations } from '../../src/main/confirmations/index.ts'
import { openHooks } from '../../src/main/hooks/index.ts'
import { openAttachments } from '../../src/main/attachments/index.ts'
import { openInstructions } from '../../src/main/instructions/index.ts'
import { openJobs } from '../../src/main/jobs/index.ts'
import { openMonitors } from '../../src/main/monitors/index.ts'
import { openPlans } from '../../src/main/plans/index.ts'
import { openPlanLaunches, openProjects } from '../../src/main/projects/index.ts'
import { openProfiles } from '../../src/main/profiles/index.ts'
import { openWorktrees } from '../../src/main/worktrees/index.ts'
import { connectWindow } from './connectWindow.ts'
import { startModelServer } from './modelServer/index.ts'
import { openTestBase } from './serviceBase.ts'
import { describeProvider, MODEL, openSessionServices } from './sessionServices.ts'

interface Account {
  id: string
  ask: AskAccountsService
}

const NOBODY: Account = { id: 'nobody', ask: async () => ({ ok: false, status: null, code: null }) }

/** Sessions whose agents have instructions, hooks, jobs, monitors, plans, projects and other agents, with a pretend model. */
export async function openAgentWorld(settings: object = {}, account = NOBODY) {
  const server = await startModelServer({ strict: true })
  const base = openTestBase({ settings: { ...describeProvider(server.url), ...settings } })
  const project = join(base.root, 'project')
  mkdirSync(project)

  function open() {
    const instructions = openInstructions({ ...base, getSessions: () => sessions.manager })
    const hooks = openHooks({
      ...base,
      confirmations: new Confirmations(base),
      getSessions: () => sessions.manager,
      findCopy: (agentSessionId) => approvals.gate.findCopy(agentSessionId),
    })
    const { folders, providers, approvals, sessions } = openSessionServices(base, {
      listGuardedPaths: hooks.guards,
      listOpenFolders: instructions.opens,
    })
    const jobs = openJobs({
      ...base,
      sessions: sessions.manager,
      approvals: approvals.gate,
      listSecrets: () => providers.store.listApiKeys(),
      resolveRemoteHost: (host, remoteCwd) => ({ host, remoteCwd }),
    })
    const monitors = openMonitors({ ...base, sessions: sessions.manager, approvals: approvals.gate, jobs })
    const { artifactStore } = openAttachments({
      ...base,
      listSecrets: () => providers.store.listApiKeys(),
      getSessions: () => sessions.manager,
    })
    const worktrees = openWorktrees({ ...base, folders, sessions: sessions.manager })
    const profiles = openProfiles({ ...base, getSessions: () => sessions.manager })
    const agents = openAgents({
      ...base,
      sessions: sessions.manager,
      approvals: approvals.gate,
      providers: providers.store,
      artifactStore,
      jobs,
      listAgents: profiles.listAgents,
      agentCopies: worktrees.agentCopies,
    })
    const plans = openPlans({
      ...base,
      sessions: sessions.manager,
      permissions: { requirePermission: async () => {} },
      providers: providers.store,
      approvals: approvals.gate,
      listAgents: profiles.listAgents,
      getSharedPlans: () => projects.plans,
    })
    const resolveAccountId = () => account.id
    const projects = openProjects({ ...base, ask: account.ask, resolveAccountId, sessions: sessions.manager, plans })
    const planLaunches = openPlanLaunches({
      ...base,
      resolveAccountId,
      service: projects.service,
      plans: plans.store,
      sessions: sessions.manager,
      copies: worktrees.copies,
      folders,
      approvals: approvals.gate,
      providers: providers.store,
    })
    const services = [approvals, instructions, hooks, jobs, monitors, agents, plans, planLaunches, projects, worktrees]
    sessions.startEngine(services.map(({ sessionModule }) => sessionModule))
    void jobs.start()
    void monitors.start()
    void agents.start()
    void plans.start()
    projects.start()
    const invoke = connectWindow({
      ...sessions.channels,
      ...approvals.channels,
      ...providers.channels,
      ...instructions.channels,
      ...hooks.channels,
      ...jobs.channels,
      ...monitors.channels,
      ...agents.channels,
      ...profiles.channels,
      ...plans.channels,
      ...projects.channels,
      ...planLaunches.channels,
    })
    return {
      invoke,
      async close(): Promise<void> {
        await sessions.dispose()
        plans.dispose()
        projects.dispose()
        agents.dispose()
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
      const session = { projectPath: project, environmentId: 'local', mode, ...MODEL }
      return (await current().invoke('session:create', session)).id
    },
    /** What the model has been asked, without the questions for titles. */
    asked: () => server.requests.filter(({ body }) => body.tools),
  }
}
