/*
 * Runs `PlanReservations` for two people against one pretend team, on a clock that the test moves
 * by hand. The number of fetches tells a new reservation from one that was merely extended.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { PlanReservations } from './planReservations.ts'
import { createProjectService } from './projectService.ts'
import { openTeam, type Person } from './team.fixture.ts'

const MINUTE_MS = 60_000

test('a plan stays with its person over a long turn, and comes back to them after the sleep of their computer', async () => {
  let now = Date.parse('2027-01-01T12:00:00Z')
  const { askAs } = openTeam({ now: () => now })
  let canFetch = true
  const open = (person: Person) => {
    const service = createProjectService({ ask: askAs(person) })
    const fetched: ProjectPlan['id'][] = []
    const reservations = new PlanReservations({
      ...openTestBase({ now: () => now }),
      service,
      resolveAccountId: () => person,
      async sendChanges() {},
      async fetchTasks({ planId }) {
        fetched.push(planId)
        return canFetch ? { ok: true } : { ok: false, error: 'server_error' }
      },
      announce() {},
    })
    return { service, reservations, fetched }
  }
  const [ana, eva] = [open('ana'), open('eva')]
  const project = await ana.service.create({ organizationId: 'team', title: 'Shop', idea: '', repoPath: '/shop' })
  const projectId = project.ok ? project.project.id : ''
  const plan = { projectId, planId: 'basket' }
  await ana.service.createPlanRecord({ projectId, title: 'Basket', sessionId: plan.planId })

  for (let minutes = 0; minutes < 90; minutes += 5) {
    expect(await ana.reservations.renew(plan)).toMatchObject({ ok: true })
    expect(await eva.reservations.reserve(plan)).toEqual({ ok: false, error: 'reserved' })
    now += 5 * MINUTE_MS
  }
  // With 30 minutes per reservation and a renewal once 15 or fewer are left, the rounds at minutes
  // 0, 15, 30, 45, 60 and 75 ask the service. Only the first is new to this computer, so the tasks
  // are fetched once.
  expect(ana.fetched).toHaveLength(1)
  now += 60 * MINUTE_MS
  // The renewal at minute 75 held until 105, and it is now minute 150, so the check reserves the
  // plan again and fetches its tasks.
  await ana.reservations.requireReservation(plan)
  expect(ana.fetched).toHaveLength(2)

  now += 60 * MINUTE_MS
  canFetch = false
  expect(await eva.reservations.reserve(plan)).toEqual({ ok: false, error: 'server_error' })
  canFetch = true
  // Works because Eva's failed fetch gave the plan back at once.
  expect(await ana.reservations.reserve(plan)).toMatchObject({ ok: true })
  await expect(eva.reservations.requireReservation(plan)).rejects.toThrow('sin reserva para esta cuenta')
})
