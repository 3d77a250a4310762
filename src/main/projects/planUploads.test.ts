/*
 * Puts plan changes into a PlanUploads queue and checks which calls reach a pretended account
 * service. The helper records each accepted call as a line of text, and the tests switch the
 * failure and the signed-in account in between. Changes only wait until a test calls send, so
 * several can pile up first.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { PlanUploads } from './planUploads.ts'

const plan = { projectId: 'shop', planId: 'basket' }
const items = (statuses: Record<string, PlanItem['status']>): PlanItem[] =>
  Object.entries(statuses).map(([id, status]) => ({ id, title: id, status, type: 'task' }))

function openUploads() {
  const base = openTestBase()
  const sent: string[] = []
  const service = { failure: undefined as ProjectFailure | undefined, accountId: 'ana' }
  const take = (name: string) => async (input: object) => {
    if (service.failure) return { ok: false as const, error: service.failure }
    const { projectId: _, planId: __, ...rest } = input as Record<string, unknown>
    sent.push(`${name} ${JSON.stringify(rest)}`)
    // The answer repeats the id it was given. With another id, PlanUploads would conclude that the
    // service renames tasks and stop sending.
    return { ok: true as const, task: { ...rest }, tasks: [] } as never
  }
  const uploads = new PlanUploads({
    ...base,
    service: {
      createPlanTask: take('create'),
      updatePlanTask: take('update'),
      deletePlanTask: take('delete'),
      reorderPlanTasks: take('reorder'),
    },
    resolveAccountId: () => service.accountId,
    onSent() {},
  })
  let current: PlanItem[] = []
  let revision = 0
  return {
    service,
    uploads,
    async change(next: PlanItem[]): Promise<void> {
      await uploads.add(plan, { revision: revision++, timestamp: 0, source: 'agent', items: next }, current)
      current = next
    },
    async send(): Promise<string[]> {
      await uploads.send()
      // Empties the record, so each send shows only its own calls.
      return sent.splice(0)
    },
  }
}

test('only what has changed is sent, however often it has changed and failed meanwhile', async () => {
  const { service, uploads, change, send } = openUploads()
  await change(items({ a: 'pending', b: 'pending' }))
  expect((await send()).map((line) => line.split(' ')[0])).toEqual(['create', 'create'])
  expect(uploads.isWaiting('basket')).toBe(false)

  service.failure = 'offline'
  await change(items({ a: 'in_progress', b: 'pending' }))
  await change(items({ a: 'done', b: 'pending', c: 'pending' }))
  await change(items({ a: 'done', b: 'pending' }))
  await change([
    ...items({ a: 'done', b: 'pending' }),
    { id: 'm', title: 'Later', status: 'pending', type: 'milestone' },
  ])
  expect(await send()).toEqual([])
  service.failure = undefined
  // An earlier waiting version held c, so it is deleted although it was never created, and
  // deletions go first. The base still has a as pending, so one update takes it to done without
  // in_progress. The milestone brings no call.
  expect(await send()).toEqual(['delete {"taskId":"c"}', 'update {"taskId":"a","status":"done"}'])
  expect(await send()).toEqual([])
})

test('what waits for one account is not lost while another one is signed in', async () => {
  const { service, change, send, uploads } = openUploads()
  service.failure = 'offline'
  await change(items({ a: 'pending' }))
  await send()
  Object.assign(service, { accountId: 'eva', failure: 'not_found' })
  await send()
  // The upload belongs to ana, so it is not even tried for eva. Had it been, not_found would have
  // taken it off the queue.
  expect(uploads.isWaiting('basket')).toBe(true)
  Object.assign(service, { accountId: 'ana', failure: undefined })
  expect(await send()).toHaveLength(1)
})
