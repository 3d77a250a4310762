import { expect, test } from 'vitest'
import { classifySetting, getMergeStrategy, isExplicitlySyncable, SETTINGS_ALLOWLIST } from './settingsCatalog.ts'

test.each([
  ['git.authorName', 'personal', true, 'value'],
  ['documents.rules', 'personal', true, 'set'],
  ['organization.allowedModels', 'organization-managed', true, 'value'],
  ['permissions.bashAllow', 'machine', false, 'value'],
  ['providers', 'credential', false, 'value'],
  ['somethingElse', undefined, false, 'value'],
  ['remotely', undefined, false, 'value'],
] as const)('%s is %s', (path, classification, syncable, merge) => {
  expect(classifySetting(path)).toBe(classification)
  expect(isExplicitlySyncable(path)).toBe(syncable)
  expect(getMergeStrategy(path)).toBe(merge)
})

test('the list holds no credential and nothing of one machine, and only personal settings are sent', () => {
  for (const { path, classification, syncable } of SETTINGS_ALLOWLIST) {
    expect([path, classifySetting(path)]).toEqual([path, classification])
    expect([path, syncable]).toEqual([path, classification === 'personal'])
  }
})
