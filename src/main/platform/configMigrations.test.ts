/*
 * Pins down how a configuration reaches version 2, and which version values are refused with which
 * exact message.
 */
import { expect, test } from 'vitest'
import { CONFIG_VERSION_KEY as version, migrateConfig, publicConfig } from './configMigrations.ts'

// At version 1 the old key wins over a `defaultMode` beside it. A configuration without a version
// counts as version 2, so its old key stays untranslated.
test.each([
  [
    { [version]: 1, defaultPermissionMode: 'bypass', own: 1 },
    { defaultMode: 'yolo', own: 1 },
  ],
  [{ [version]: 1, defaultPermissionMode: 'auto_edit', defaultMode: 'ask' }, { defaultMode: 'auto' }],
  [{ [version]: 1, defaultPermissionMode: 'whatever' }, { defaultMode: 'ask' }],
  [{ [version]: 1, defaultMode: 'auto' }, { defaultMode: 'auto' }],
  [{ [version]: 2, defaultPermissionMode: 'bypass' }, { defaultPermissionMode: 'bypass' }],
  [{ defaultPermissionMode: 'bypass' }, { defaultPermissionMode: 'bypass' }],
])('%j becomes %j', (input, settings) => {
  const migrated = migrateConfig(input)
  expect(migrated).toEqual({ ...settings, [version]: 2 })
  // `ConfigFile` migrates whatever it parses, also what is at version 2 already, so a second run
  // must change nothing.
  expect(migrateConfig(migrated)).toEqual(migrated)
  expect(publicConfig(migrated)).toEqual(settings)
})

test.each([
  [0, 'config schema version is invalid'],
  [1.5, 'config schema version is invalid'],
  ['2', 'config schema version is invalid'],
  [null, 'config schema version is invalid'],
  [3, 'config schema version 3 is newer than supported 2'],
])('version %j is refused', (value, message) => {
  expect(() => migrateConfig({ [version]: value })).toThrow(new Error(message))
})
