/*
 * Checks how answers of the account service become results: which failure a refusal stands for,
 * when reads are joined, what creating a plan answers, and that unreadable data throws. The
 * failure table calls the mapping directly. The other tests run the real service over a fake
 * request function, which also records the calls, so their number and their form can be compared.
 */
import { expect, test, vi } from 'vitest'
import type { AskAccountsService } from '../account/index.ts'
import { createProjectService, mapProjectFailure } from './projectService.ts'

const time = '2027-01-01T12:00:00.000Z'
const project = {
  id: 'p1',
  organizationId: 'o1',
  title: 'Invoices',
  phase: 'idea',
  flags: [],
  version: 1,
  analysisClosedAt: null,
  analysisClosedBy: null,
  createdAt: time,
  updatedAt: time,
  document: { idea: { text: 'List them', writtenAt: time }, analysis: {} },
}
const plan = {
  id: 's1',
  title: 'Plan',
  description: '',
  phase: 'refinar',
  flags: [],
  orderHint: 0,
  createdAt: time,
  updatedAt: time,
}

function openService(answers: Record<string, unknown>) {
  const ask = vi.fn<AskAccountsService>(async (method, path) => {
    // The key leaves out the query: "GET /project/plans?projectId=p1" finds "GET /project/plans".
    // A request without a prepared answer is refused, and the service reports that as "reserved".
    const data = answers[`${method} ${path.split('?')[0]}`]
    return data === undefined ? { ok: false, status: 409, code: 'PLAN_RESERVED' } : { ok: true, data, token: null }
  })
  return { ask, service: createProjectService({ ask }) }
}

// The status decides first: 429 stays "too_many_requests" even with PLAN_RESERVED. Plain objects
// inherit "constructor", so a lookup that did not insist on own keys would answer with a function
// instead of "conflict".
test.each([
  [429, 'PLAN_RESERVED', 'too_many_requests'],
  [null, null, 'offline'],
  [404, null, 'not_deployed'],
  [404, 'NOT_FOUND', 'not_found'],
  [409, 'PLAN_RESERVED', 'reserved'],
  [409, 'ANALYSIS_OPEN', 'analysis_open'],
  [409, 'checklist_item_conflict', 'checklist_item_conflict'],
  [409, 'constructor', 'conflict'],
  [409, null, 'conflict'],
  [401, 'INVALID_TOKEN', 'session_invalid'],
  [403, 'NOT_ALLOWED', 'not_allowed'],
  [418, 'TEAPOT', 'server_error'],
] as const)('status %s with the code %s means "%s"', (status, code, failure) => {
  expect(mapProjectFailure({ status, code })).toBe(failure)
})

test('those who ask for a project at the same time share one request', async () => {
  const { ask, service } = openService({ 'GET /project/get': { project } })
  const [first, second] = await Promise.all([service.get('p1'), service.get('p1')])
  expect([first, second]).toEqual([{ ok: true, project }, first])
  expect(ask).toHaveBeenCalledTimes(1)
  // The pending entry goes once its request has settled. Nothing is cached, so a later read asks
  // again and the count rises from 1 to 2.
  await service.get('p1')
  expect(ask).toHaveBeenCalledTimes(2)
})

test('a new plan takes the id of its session, and shows among the others', async () => {
  const { ask, service } = openService({ 'POST /project/plan': { plan }, 'GET /project/plans': { plans: [plan] } })
  // The "&" would split the query if it were not encoded. It stays as it is in the body and
  // becomes "p%261" in the address.
  const created = await service.createPlan({ projectId: 'p&1', title: 'Plan', sessionId: 's1' })
  expect(created).toEqual({ ok: true, plans: [plan] })
  expect(ask.mock.calls).toEqual([
    ['POST', '/project/plan', { projectId: 'p&1', title: 'Plan', id: 's1' }],
    ['GET', '/project/plans?projectId=p%261', undefined],
  ])

  // No answer is prepared for the POST. The single call proves that the list is not fetched after
  // a refusal.
  const refused = openService({ 'GET /project/plans': { plans: [] } })
  expect(await refused.service.createPlan({ projectId: 'p1', title: 'Plan' })).toEqual({ ok: false, error: 'reserved' })
  expect(refused.ask).toHaveBeenCalledTimes(1)
})

test('an answer that cannot be read is no empty list', async () => {
  // The first answer lacks its member and fails before the schema runs. The second holds an array,
  // so only the schema finds the numeric id.
  const { service } = openService({ 'GET /project/list': {}, 'GET /project/plans': { plans: [{ ...plan, id: 7 }] } })
  await expect(service.list('o1')).rejects.toThrow('el servicio de cuentas no devolvió la lista de proyectos')
  await expect(service.plans('p1')).rejects.toThrow('expected string')
})
