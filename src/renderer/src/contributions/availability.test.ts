import { expect, test } from 'vitest'
import { isAvailable, type Availability } from './availability.ts'
import type { Circumstances } from './workbench.ts'

const now = {
  isPhone: false,
  isFocusMode: false,
  isSidebarOpen: true,
  showsArchived: false,
  isPanelOpen: false,
  session: null,
}

const cases: [needs: Availability, person: Pick<Circumstances, 'hasAccountService' | 'role'>, isThere: boolean][] = [
  [{}, { hasAccountService: false }, true],
  [{ permission: 'project:launch' }, { hasAccountService: true, role: 'member' }, true],
  [{ permission: 'project:launch' }, { hasAccountService: true, role: 'guest' }, false],
  [{ permission: 'project:launch' }, { hasAccountService: true }, false],
  [{ accountService: true, permission: 'project:launch' }, { hasAccountService: false, role: 'owner' }, false],
]
test.each(cases)('what needs %j is there for %j: %s', (needs, person, isThere) => {
  expect(isAvailable(needs, { ...now, ...person })).toBe(isThere)
})
