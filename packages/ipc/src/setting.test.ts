/*
 * Runs values as they may stand in the configuration through the schemas of several settings. The
 * first table pairs a value with what the schema makes of it, the second with a part of the
 * message for its refusal. Of each setting only `schema` is used, so `default` and `mend` play no
 * part in the results.
 */
import { expect, test } from 'vitest'
import { deniedCommands, pathRules } from './areas/permission.ts'
import { primaryAgent } from './areas/provider.ts'
import { safeMode, uiZoom } from './areas/system.ts'
import { folderProperties, sidebarSections } from './areas/workspace.ts'
import type { Setting } from './index.ts'

/**
 * Complete enough to be kept in the `sidebarSections` row, whereas the empty object beside it is
 * dropped.
 */
const section = { id: 's', name: 'Release', color: 'blue' }

test.each<[Setting, unknown, unknown]>([
  [uiZoom, 0.75, 0.75],
  [uiZoom, 1.005001, 1.01],
  [primaryAgent, { mode: 'last_used' }, { mode: 'most_used' }],
  [pathRules, ['a', 1, null, 'b'], ['a', 'b']],
  [deniedCommands, 'git push', ['git push']],
  [folderProperties, { '/a': { name: 'A', color: 1 }, '/b': null }, { '/a': { name: 'A' }, '/b': {} }],
  [
    sidebarSections,
    { list: [section, {}], assigned: { a: 's', b: 1 } },
    { list: [section], assigned: { a: 's', b: '' } },
  ],
  [safeMode, { enabled: true, isolated: ['plugins', 'plugins'] }, { enabled: true, isolated: ['plugins'] }],
])('%o takes %j as %j', ({ schema }, value, taken) => {
  expect(schema.parse(value)).toEqual(taken)
})

test.each<[Setting, unknown, string]>([
  [uiZoom, Number.NaN, 'expected a number between 0.75 and 1.5'],
  [primaryAgent, { mode: 'fixed' }, 'choose the main agent again in Profiles'],
  [safeMode, [], 'support.safeMode must be an object'],
  [safeMode, { enabled: true }, 'support.safeMode must declare enabled and isolated'],
  [safeMode, { enabled: false, isolated: ['plugins'] }, 'Disabled safe mode cannot retain isolated components'],
  [safeMode, { enabled: true, isolated: ['x'] }, 'Unknown safe-mode component: x'],
])('%o refuses %j', ({ schema }, value, message) => {
  // An accepted value has no `error`, so the chain ends in undefined and the test fails.
  expect(schema.safeParse(value).error?.issues[0]?.message).toContain(message)
})
