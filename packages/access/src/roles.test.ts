/*
 * Checks what built-in, custom and undefined roles allow, and that codes are recognized only when
 * they are defined. The roles are asked through an index of custom ones, as an organization would
 * have it.
 */
import { expect, test } from 'vitest'
import {
  assertPermission,
  indexCustomRoles,
  isPermissionCode,
  isRoleCode,
  resolvedRoleHasPermission,
  type CustomRole,
} from './index.ts'

/**
 * Has a single permission, so a role that gains more than it was granted shows in the table.
 */
const reviewer: CustomRole = {
  organizationId: 'org-1',
  code: 'reviewer',
  label: 'Reviewer',
  permissions: ['project:approve'],
}

// The last row is a name that plain objects inherit. Looked up in the grants without a check of
// the code, it would find a function instead of nothing.
test.each([
  { role: 'owner', invites: true, launches: true, comments: true },
  { role: 'admin', invites: true, launches: true, comments: true },
  { role: 'member', invites: false, launches: true, comments: true },
  { role: 'guest', invites: false, launches: false, comments: false },
  { role: 'reviewer', invites: false, launches: false, comments: true },
  { role: 'somebody', invites: false, launches: false, comments: false },
  { role: 'constructor', invites: false, launches: false, comments: false },
])('a role allows what it grants and nothing else: $role', ({ role, invites, launches, comments }) => {
  const customRoles = indexCustomRoles([reviewer])
  expect({
    invites: resolvedRoleHasPermission(role, 'org:invite-members', customRoles),
    launches: resolvedRoleHasPermission(role, 'project:launch', customRoles),
    comments: resolvedRoleHasPermission(role, 'project:approve', customRoles),
  }).toEqual({ invites, launches, comments })
})

// The index does hold this "guest" with a permission, but the built-in role is looked up first,
// and that one grants nothing.
test('a custom role cannot raise a built-in one by taking its code', () => {
  const customRoles = indexCustomRoles([{ ...reviewer, code: 'guest' }])
  expect(resolvedRoleHasPermission('guest', 'project:approve', customRoles)).toBe(false)
})

test('only defined codes are permissions and roles', () => {
  expect(assertPermission('project:refine')).toBe('project:refine')
  // Wrapped in a function, so that expect can catch the error. The text has to occur in its
  // message.
  expect(() => assertPermission('project:everything')).toThrow('"project:everything"')
  expect([isPermissionCode('toString'), isRoleCode('toString')]).toEqual([false, false])
})
