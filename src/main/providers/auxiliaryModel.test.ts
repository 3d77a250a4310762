/*
 * Checks which model readAuxiliaryModel takes from the settings, and what it throws when a setting
 * is malformed. Each case gets a test base of its own, holding just the settings it names.
 */
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { readAuxiliaryModel } from './auxiliaryModel.ts'

const chosen = { providerId: 'p1', modelId: 'small' }
const older = { providerId: 'p2', modelId: 'older' }

/**
 * Puts "models." before each key, so { auxiliary: older } is stored as "models.auxiliary".
 */
const read = (models: object) => {
  const settings = Object.fromEntries(Object.entries(models).map(([key, value]) => [`models.${key}`, value]))
  return readAuxiliaryModel(openTestBase({ settings }).config)
}

// The older setting counts only while the newer one is absent: mode 'session' gives undefined
// although an older choice stands beside it.
test.each([
  [{ auxiliaryAgent: { mode: 'fixed', ...chosen }, auxiliary: older }, chosen],
  [{ auxiliary: older }, older],
  [{ auxiliaryAgent: { mode: 'session' }, auxiliary: older }, undefined],
  [{ primaryAgent: { mode: 'fixed', ...chosen } }, undefined],
])('with %j it is %j', (models, expected) => {
  expect(read(models)).toEqual(expected)
})

// A broken choice throws instead of passing for no choice. An empty modelId counts as missing.
test.each([
  [{ auxiliaryAgent: { mode: 'fixed', providerId: 'p1' } }, '"models.auxiliaryAgent" is missing providerId or modelId'],
  [{ auxiliary: { providerId: 'p1', modelId: '' } }, '"models.auxiliary" is missing providerId or modelId'],
  [{ auxiliary: [chosen] }, '"models.auxiliary" is not a { providerId, modelId } object'],
])('the choice %j cannot be read, and says where to choose again', (models, message) => {
  expect(() => read(models)).toThrow(
    expect.objectContaining({
      code: 'no-auxiliary-model',
      message: `${message} — choose the auxiliary model again in Settings.`,
    }),
  )
})
