import { expect, test } from 'vitest'
import { isAvailable } from './availability.ts'

test.each([
  [{}, { hasAccountService: false }, true],
  [{ permission: 'project:launch' }, { hasAccountService: true, role: 'member' }, true],
  [{ permission: 'project:launch' }, { hasAccountService: true, role: 'guest' }, false],
  [{ permission: 'project:launch' }, { hasAccountService: true }, false],
  [{ accountService: true, permission: 'project:launch' }, { hasAccountService: false, role: 'owner' }, false],
] as const)('what needs %j is there for %j: %s', (needs, person, isThere) => {
  expect(isAvailable(needs, person)).toBe(isThere)
})
