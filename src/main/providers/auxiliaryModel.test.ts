import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { readAuxiliaryModel, readChosenAuxiliaryModel } from './auxiliaryModel.ts'

const chosen = { providerId: 'p1', modelId: 'small' }
const older = { providerId: 'p2', modelId: 'older' }
const main = { providerId: 'p3', modelId: 'large' }
const last = { providerId: 'p4', modelId: 'last' }

const read = (settings: object) => readAuxiliaryModel(openTestBase({ settings }).config)

test.each([
  [{ auxiliaryAgent: { mode: 'fixed', ...chosen }, auxiliary: older }, chosen],
  [{ auxiliary: older }, older],
  [{ auxiliaryAgent: { mode: 'session' }, auxiliary: older, primaryAgent: { mode: 'fixed', ...main } }, main],
  [{ primaryAgent: { mode: 'most_recent' } }, last],
])('with %j it is %j', (models, expected) => {
  const settings = Object.fromEntries(Object.entries(models).map(([key, value]) => [`models.${key}`, value]))
  expect(read({ ...settings, 'chat.lastModel': last })).toEqual(expected)
})

test('nothing chosen is no model, and a choice that cannot be read says where to choose again', () => {
  expect(read({})).toBeUndefined()
  const refused = (key: string, value: unknown) => {
    expect.soft(() => read({ [key]: value })).toThrow(expect.objectContaining({ code: 'no-auxiliary-model' }))
    return expect.soft(() => read({ [key]: value, 'chat.lastModel': last }))
  }
  refused('models.auxiliaryAgent', { mode: 'fixed', providerId: 'p1' }).toThrow(
    '"models.auxiliaryAgent" is missing providerId or modelId — choose the auxiliary model again in Settings.',
  )
  refused('models.auxiliary', { providerId: 'p1', modelId: '' }).toThrow('"models.auxiliary" is missing providerId')
  refused('models.auxiliary', [chosen]).toThrow('"models.auxiliary" is not a { providerId, modelId } object')
})

test('a session is named by its own model, unless the person has chosen one for such things', () => {
  const { config } = openTestBase({
    settings: { 'models.primaryAgent': { mode: 'fixed', ...main }, 'chat.lastModel': last },
  })
  expect(readChosenAuxiliaryModel(config)).toBeUndefined()
  const helped = openTestBase({ settings: { 'models.auxiliaryAgent': { mode: 'fixed', ...chosen } } })
  expect(readChosenAuxiliaryModel(helped.config)).toEqual(chosen)
})
