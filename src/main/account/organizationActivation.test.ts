/*
 * Runs the activation against a real permission gate and a made-up account service that the tests
 * change midway. What earlier calls of `findActive` left in the config, the gate and the list of
 * events decides what later ones do, so the order of steps within a test matters. A change to
 * `service` counts from the next request on, not for a list already fetched.
 */
import type { Organization } from '@loomdesk/ipc/areas/team'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { activeOrganization, activeRole, PermissionGate } from '../permissions/index.ts'
import { createOrganizationActivation } from './organizationActivation.ts'

const personal: Organization = { id: 'mine', name: 'Personal', slug: 'mine', personal: true, role: 'owner' }
const team: Organization = { id: 'team', name: 'Team', slug: 'team', personal: false, role: 'member' }

/**
 * `settings` stands for what an earlier run stored. The fakes read `service` at each call instead
 * of copying it, so a test assigns to its fields to change the account, the lists or the
 * connection.
 */
function start(organizations: Organization[], settings: Record<string, unknown> = {}) {
  const { config, broadcast, events } = openTestBase({ settings })
  const gate = new PermissionGate({ accessLog: { record: async () => {} }, resolveActorId: () => 'u1' })
  const service = { organizations, permissions: ['project:launch'], accountId: 'u1', isAway: false }
  return {
    service,
    config,
    events,
    // Turns the gate's rejection into `false`, so that a test can compare both outcomes as plain
    // values.
    allows: (permission: 'project:launch' | 'org:invite-members') =>
      gate.requirePermission(permission).then(
        () => true,
        () => false,
      ),
    findActive: createOrganizationActivation({
      auth: {
        listOrganizations: async () =>
          service.isAway ? { ok: false, error: 'offline' } : { ok: true, organizations: service.organizations },
        listCustomRoles: async () => ({
          ok: true,
          roles: [{ code: 'starter', label: 'Starter', permissions: service.permissions }],
        }),
      },
      gate,
      config,
      resolveAccountId: () => service.accountId,
      broadcast,
    }),
  }
}

test('screens that open together choose the personal organization once', async () => {
  const world = start([team, personal])
  // These three calls start before the first answer, so they share one pending promise. The fourth
  // finds 'mine' and 'owner' already stored and announces nothing, hence the single event.
  const [first] = await Promise.all([world.findActive(), world.findActive(), world.findActive()])
  await world.findActive()
  expect(first).toMatchObject({ ok: true, activeOrganizationId: 'mine', organizations: [team, personal] })
  expect(world.events).toMatchObject([{ kind: 'organization-changed', payload: { organizationId: 'mine' } }])
  expect([activeOrganization, activeRole].map((setting) => world.config.get(setting))).toEqual(['mine', 'owner'])
  expect(await world.allows('org:invite-members')).toBe(true)
})

test('the organization stays known while the service is away, to its own account', async () => {
  const world = start([personal])
  await world.findActive()
  world.service.isAway = true
  expect(await world.findActive()).toMatchObject({ ok: false, error: 'offline', lastOrganizationId: 'mine' })
  // The stored organization belongs to 'u1', so 'u2' is not even told of it as the last one.
  world.service.accountId = 'u2'
  expect(await world.findActive()).toMatchObject({ lastOrganizationId: undefined })
})

test('a role that was taken away counts, though the organization is the same', async () => {
  const world = start([{ ...team, role: 'admin' }, personal], {
    'team.activeOrganization': 'team',
    'team.activeRole': 'admin',
  })
  await world.findActive()
  // The stored role equals the listed one, so nothing is announced, yet the gate has still been
  // given the role.
  expect([await world.allows('org:invite-members'), world.events]).toEqual([true, []])
  world.service.organizations = [team, personal]
  expect(await world.findActive()).toMatchObject({ activeOrganizationId: 'team' })
  expect([await world.allows('org:invite-members'), world.events.length]).toEqual([false, 1])
  expect(world.config.get(activeRole)).toBe('member')
})

test("an organization's own role allows after a restart what it allowed before", async () => {
  const starter = { ...team, role: 'starter' }
  const world = start([starter], { 'team.activeOrganization': 'team', 'team.activeRole': 'starter' })
  expect(await world.findActive()).toMatchObject({ permissions: ['project:launch'] })
  expect([await world.allows('project:launch'), await world.allows('org:invite-members')]).toEqual([true, false])
  // An organization's own roles are fetched again though neither organization nor role has
  // changed, so the unknown name is noticed at once.
  world.service.permissions = ['project:fly']
  await expect(world.findActive()).rejects.toThrow('Unknown permission: "project:fly"')
  world.service.organizations = []
  expect(await world.findActive()).toMatchObject({ ok: false, error: 'no_organization' })
})

test('the organization and the role of the account before are not those of the next one', async () => {
  const world = start([team, personal])
  const asked = world.findActive()
  // The first request already holds the list of 'u1'. When it resumes it sees 'u2', drops that
  // list and joins the second call's request, so both answer 'theirs'.
  world.service.accountId = 'u2'
  world.service.organizations = [{ ...personal, id: 'theirs', role: 'member' }, team]
  const answer = await Promise.all([asked, world.findActive()])
  expect(answer).toMatchObject([{ activeOrganizationId: 'theirs' }, { activeOrganizationId: 'theirs' }])

  await world.config.set(activeOrganization, 'team')
  expect(await world.findActive()).toMatchObject({ activeOrganizationId: 'team' })
  // 'u3' belongs to 'team' too, but that choice was stored for 'u2', so the personal organization
  // is chosen afresh.
  world.service.accountId = 'u3'
  expect(await world.findActive()).toMatchObject({ activeOrganizationId: 'theirs' })
})
