import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { beforeEach, expect, test } from 'vitest'
import { createRepository, gitIn } from '../../../../test/support/repository.ts'
import { openSessionServices } from '../../../../test/support/sessionServices.ts'
import { openSessionWorld } from '../../../../test/support/sessionWorld.ts'
import { openPlans } from '../../plans/index.ts'
import { openWorktrees } from '../../worktrees/index.ts'
import { newPlan, newProject } from '../projects.fixture.ts'
import { openPlanLaunches } from './openPlanLaunches.ts'

let world: Awaited<ReturnType<typeof openSessionWorld>>
let repository: ReturnType<typeof createRepository>
let plan: ProjectPlan

const later = () => new Date(Date.now() + 60_000).toISOString()

beforeEach(async () => {
  plan = newPlan('abcd1234-5678', { title: 'Mend the checkout' })
  const change = async (fields: Partial<ProjectPlan>) => {
    plan = { ...plan, ...fields }
    return { ok: true as const, plan }
  }
  world = await openSessionWorld((needs) => {
    const { folders, providers, approvals } = openSessionServices(needs)
    const worktrees = openWorktrees({ ...needs, folders })
    const plans = openPlans({
      ...needs,
      permissions: { requirePermission: async () => {} },
      providers: providers.store,
      approvals: approvals.gate,
      listAgents: () => [],
      onTasksDone: (id, tasks) => launches.publishTasks(id, tasks),
    })
    const launches = openPlanLaunches({
      ...needs,
      folders,
      providers: providers.store,
      approvals: approvals.gate,
      plans: plans.store,
      copies: worktrees.copies,
      resolveAccountId: () => 'ana',
      service: {
        get: async () => ({ ok: true, project: newProject('shop') }),
        plans: async () => ({ ok: true, plans: [plan] }),
        reservePlan: () => change({ reservedBy: 'ana', reservedUntil: later() }),
        releasePlan: () => change({ reservedBy: null, reservedUntil: null }),
        recordPush: ({ branch, remote, commit }) => change({ branch, remote, lastPushedCommit: commit }),
        startPlanAttempt: async () => ({ ok: false, error: 'server_error' }),
      },
    })
    return {
      channels: { ...plans.channels, ...launches.channels },
      sessionModule: { ...worktrees.sessionModule, ...plans.sessionModule, ...launches.sessionModule },
    }
  })
  repository = createRepository(world.project)
})

const start = () =>
  world.invoke('session:projectStart', {
    projectId: 'shop',
    planId: plan.id,
    projectPath: world.project,
    environmentId: 'local',
  })

test('those who start a plan at the same time get one session in one copy, and a later one goes on there', async () => {
  const [first, second] = await Promise.all([start(), start()])
  expect(second).toEqual(first)
  expect(await world.invoke('session:list')).toHaveLength(1)
  const { sessionId, worktreePath = '' } = first
  expect(gitIn(worktreePath, 'branch', '--show-current')).toBe('plan/mend-the-checkout-abcd1234')

  repository.write({ 'begun.txt': 'half' }, worktreePath)
  await world.invoke('session:delete', { sessionId })
  plan = { ...plan, title: 'Mend the checkout for good' }
  const third = await start()
  expect(third).toEqual({ sessionId: expect.not.stringMatching(sessionId), worktreePath })
  expect(readFileSync(join(worktreePath, 'begun.txt'), 'utf8')).toBe('half')
})
