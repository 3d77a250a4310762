/*
 * Checks what the gate allows for built-in and custom roles, and what it puts on record. The
 * access log is replaced by an array and the account is fixed, so each test sees exactly the
 * checks it caused. The last test goes the whole way from stored settings through
 * readActiveOrganization to a decision.
 */
import type { CustomRole } from '@loomdesk/access'
import { beforeEach, expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import type { AccessLogEntry } from './accessLog.ts'
import { PermissionGate, readActiveOrganization } from './index.ts'
import { ForbiddenError } from './permissionGate.ts'

let records: Omit<AccessLogEntry, 'at'>[]
let gate: PermissionGate

beforeEach(() => {
  records = []
  gate = new PermissionGate({
    accessLog: { record: async (check) => void records.push(check) },
    resolveActorId: () => 'ada',
  })
})

const reviewer: CustomRole = {
  organizationId: 'org-1',
  code: 'reviewer',
  label: 'Reviewer',
  permissions: ['project:approve'],
}

test('every check is on record, also the one that fails', async () => {
  gate.setRole('member', 'org-1')
  await gate.requirePermission('project:archive', 'session-1')
  // The record is awaited before the gate throws, so the refused check is in the array by the time
  // this rejects.
  await expect(gate.requirePermission('org:invite-members')).rejects.toThrow(new ForbiddenError('org:invite-members'))

  const check = { actorId: 'ada', role: 'member', organizationId: 'org-1' }
  expect(records).toEqual([
    { ...check, permission: 'project:archive', sessionId: 'session-1', allowed: true },
    { ...check, permission: 'org:invite-members', sessionId: null, allowed: false },
  ])
})

test('the error says which permission is missing', () => {
  const error = new ForbiddenError('project:refine')
  expect(error).toMatchObject({ name: 'ForbiddenError', permission: 'project:refine' })
  expect(error.message).toContain('No tienes permiso para: "project:refine".')
})

test('a custom role counts only in its own organization', async () => {
  gate.setCustomRoles('org-1', [reviewer])
  // Custom roles are looked up by the active organization. Nothing is registered for org-2, so the
  // same code grants nothing there.
  gate.setRole('reviewer', 'org-2')
  await expect(gate.requirePermission('project:approve')).rejects.toThrow(ForbiddenError)

  gate.setRole('reviewer', 'org-1')
  await gate.requirePermission('project:approve')

  // The list replaces the earlier one, and permissions are worked out anew for each check. The
  // role is still active but loses its rights at once.
  gate.setCustomRoles('org-1', [])
  await expect(gate.requirePermission('project:approve')).rejects.toThrow(ForbiddenError)
})

// A built-in role holds even when the stored organization is no string. An empty role, or one that
// is no string, counts as none. Settings without an account are taken as the current account's
// own, while those of another account give neither role nor organization.
test.each([
  { stored: { 'team.activeRole': 'admin', 'team.activeOrganization': 'org-1' }, allowed: true },
  { stored: { 'team.activeRole': 'admin', 'team.activeOrganization': 7 }, allowed: true },
  { stored: { 'team.activeRole': '', 'team.activeOrganization': 'org-1' }, allowed: false },
  { stored: { 'team.activeRole': ['admin'] }, allowed: false },
  { stored: {}, allowed: false },
  { stored: { 'team.activeRole': 'admin', 'team.activeAccount': 'ada' }, allowed: true },
  { stored: { 'team.activeRole': 'admin', 'team.activeAccount': 'eva' }, allowed: false },
])('after a restart the role of the last run holds for the same account: $stored', async ({ stored, allowed }) => {
  const { role, organizationId } = readActiveOrganization(openTestBase({ settings: stored }).config, 'ada')
  gate.setRole(role, organizationId)
  // A refusal is expected in some rows and shows in the record, so the error itself is dropped.
  await gate.requirePermission('project:launch').catch(() => {})
  expect(records).toMatchObject([{ permission: 'project:launch', allowed }])
})
