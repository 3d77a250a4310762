import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart, ModelRequest, ModelServer } from '../../../test/support/modelServer/index.ts'
import { createRepository } from '../../../test/support/repository.ts'

const ready = '{"status":"ready_for_review","summary":"Done"}'
const approved = '{"status":"approved","summary":"Fine"}'
const run = (...commands: string[]): AnswerPart => ({ call: 'run_commands', input: { commands } })

/** A session whose plan several agents work off. */
async function openPlan(tasks: Record<string, Partial<PlanEdit>>, hasRepository = true) {
  const world = await openAgentWorld()
  const { project, create, invoke } = world
  const repository = hasRepository ? createRepository(project, { 'a.txt': 'one\n', 'b.txt': 'one\n' }) : undefined
  const sessionId = await create()
  const ops = Object.entries(tasks).map(([id, fields]): PlanEdit => {
    return { op: 'add', id, title: `Write ${id}`, status: 'pending', type: 'task', ownedPaths: [id], ...fields }
  })
  await invoke('session:planUserEdit', { sessionId, ops })
  world.sessions.changes.set(sessionId, { ultraMode: true })
  const readStatuses = async () => {
    const { items } = await invoke('session:planGet', { sessionId })
    return items.map(({ status }) => status)
  }
  return { ...world, world, repository, sessionId, readStatuses }
}

/** What each agent does, by the first words that it reads. Reviewers find all well. */
function play(server: ModelServer, steps: Readonly<Record<string, readonly AnswerPart[]>>): void {
  const answerAt = (index: number) => (request: ModelRequest) => {
    const [, phase = '', id = ''] = /(Implement|Review) task \[(\w+)\]/.exec(request.turns[0]?.text ?? '') ?? []
    if (phase === '') return 'I have heard.'
    return phase === 'Review' ? approved : (steps[id]?.[index] ?? ready)
  }
  server.play({ '*': [answerAt(0), answerAt(1), answerAt(2)] })
}

test('Agents do the tasks side by side, each becomes a commit, and the session hears of it once', async () => {
  const { invoke, project, readStatuses, readTexts, repository, server, sessionId, dataDir, asked } = await openPlan({
    x: {},
    y: {},
    z: { dependsOn: ['x'] },
  })
  const meet = (own: string, other: string) =>
    run(
      `echo ${own} > ${own}; touch ${project}/../${own}.here; until [ -e ${project}/../${other}.here ]; do sleep 0.02; done`,
    )
  play(server, { x: [meet('x', 'y')], y: [meet('y', 'x')], z: [run('cat x > z')] })
  repository?.write({ 'a.txt': 'mine\n' })
  await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(readStatuses, { timeout: 60_000 }).toEqual(['done', 'done', 'done'])
  await expect.poll(async () => (await readTexts(sessionId)).at(-1)).toBe('I have heard.')
  expect(repository?.git('log', '--format=%s').split('\n').toSorted()).toEqual([
    'Change',
    'Write x',
    'Write y',
    'Write z',
  ])
  expect(repository?.git('status', '--porcelain')).toBe('M a.txt')
  expect(readFileSync(join(project, 'z'), 'utf8')).toBe('x\n')
  await expect.poll(() => repository?.git('branch', '--format=%(refname:short)')).toBe('main')
  expect(
    existsSync(join(dataDir, 'worktrees/project/ultra')) && readdirSync(join(dataDir, 'worktrees/project/ultra')),
  ).toEqual([])
  expect(asked().filter(({ body }) => JSON.stringify(body).includes('all tasks are done')).length).toBeGreaterThan(0)
})
