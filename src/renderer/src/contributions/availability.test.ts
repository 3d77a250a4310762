/*
 * Lays a person's account service and permissions over one fixed state of the window and asks
 * `isAvailable` for each row. The window stays the same throughout, so a row's outcome depends on
 * its needs and the person alone.
 */
import { expect, test } from 'vitest'
import { isAvailable, type Availability } from './availability.ts'
import type { Circumstances } from './workbench.ts'

const now = {
  isPhone: false,
  isFocusMode: false,
  isSidebarOpen: true,
  isSidebarReplaced: false,
  showsArchived: false,
  isPanelOpen: false,
  session: null,
  projectItem: null,
  isProjectItemInFront: false,
}

/**
 * The last row has the permission but no account service: one unmet need is enough for false.
 */
const cases: [
  needs: Availability,
  person: Pick<Circumstances, 'hasAccountService' | 'permissions'>,
  isThere: boolean,
][] = [
  [{}, { hasAccountService: false, permissions: [] }, true],
  [{ permission: 'project:launch' }, { hasAccountService: true, permissions: ['project:launch'] }, true],
  [{ permission: 'project:launch' }, { hasAccountService: true, permissions: ['project:archive'] }, false],
  [
    { accountService: true, permission: 'project:launch' },
    { hasAccountService: false, permissions: ['project:launch'] },
    false,
  ],
]
test.each(cases)('what needs %j is there for %j: %s', (needs, person, isThere) => {
  expect(isAvailable(needs, { ...now, ...person })).toBe(isThere)
})
