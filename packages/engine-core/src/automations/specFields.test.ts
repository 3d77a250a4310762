/*
 * Checks how the fields of an automation are read, both those that stand on their own and those
 * nested in its metadata. The first tests call the normalizers directly with absent, empty and
 * wrong values. The later ones build metadata objects by hand and pass them through the readers,
 * and the last sends fields into the metadata and back out again.
 */
import { expect, test } from 'vitest'
import { hubScheduleMetadata, toHubInput } from './hubSchedule.ts'
import { readScheduleOwner, readSchedulePermissions, readScheduleTarget, readWorkflowTarget } from './index.ts'
import {
  normalizeEnum,
  normalizeToolList,
  requirePositiveInt,
  slugifyCronSpecName,
  stableStringify,
} from './specFields.ts'
import { metadataValue } from './specMetadata.ts'

// An empty text means that nothing was said, while an empty list is a choice of no tools and has
// to stay one.
test.each([
  [' read_files , run_commands,read_files,', ['read_files', 'run_commands']],
  ['', undefined],
  [[], []],
  [undefined, undefined],
])('the tools %j are read as %j', (value, tools) => {
  expect(normalizeToolList(value)).toEqual(tools)
})

test('fields that hold something else are refused by name', () => {
  expect(normalizeEnum(' Plan ', { plan: true, act: true }, 'mode')).toBe('plan')
  // "toString" is a name that every plain object inherits, so it shows that only the record's own
  // words count. An empty text is refused too: only undefined and null are absent.
  for (const value of ['', 'toString', 1]) {
    expect(() => normalizeEnum(value, { plan: true, act: true }, 'mode')).toThrow('mode must be one of: plan, act')
  }
  for (const value of [0, 2.5, '3']) {
    expect(() => requirePositiveInt(value, 'maxParallel')).toThrow('maxParallel must be a positive integer')
  }
  // With 0 as the minimum the wording changes as well, since "positive" would be untrue.
  expect(() => requirePositiveInt(-1, 'limit', 0)).toThrow('limit must be a non-negative integer')
  expect(() => hubScheduleMetadata({ webhookEnabled: 'yes' })).toThrow('webhookEnabled must be true or false')
})

test('equal contents have one text, and names become parts of file names', () => {
  // An undefined member drops out of an object but becomes null in a list, where the places of the
  // others must not shift. "B" comes before "b" because keys are compared by code unit.
  expect(stableStringify({ b: [1, undefined, { d: null, c: 'x' }], a: undefined, B: true })).toBe(
    '{"B":true,"b":[1,null,{"c":"x","d":null}]}',
  )
  // Names without a Latin letter or digit leave nothing to join, so they share the fallback.
  expect(['Revisión diaria: ¿CI?', '../..', '每日'].map(slugifyCronSpecName)).toEqual([
    'revision-diaria-ci',
    'automation',
    'automation',
  ])
})

test('metadata says what a run drives, and a target that cannot be meant ends it', () => {
  const scheduler = {
    owner: { scope: ' project ', id: '/repo' },
    target: { type: 'notification', id: ' me ', config: { title: 'Done' } },
    permissions: { revision: 0, capabilities: ['read'], policyHash: 'abc' },
  }
  const metadata = { scheduler, workflow: { workflowId: 'w', version: 2, more: true } }
  expect(readWorkflowTarget(metadata)).toEqual({ workflowId: 'w', version: 2 })
  expect(readScheduleOwner(metadata)).toEqual({ scope: 'project', id: '/repo' })
  expect(readScheduleTarget(metadata)).toEqual({ ...scheduler.target, id: 'me' })
  expect(readSchedulePermissions(metadata)).toEqual(scheduler.permissions)

  // A version given as text makes the workflow count as absent, whereas an unknown target type or
  // a list in place of the permissions throws.
  const broken = {
    workflow: { workflowId: 'w', version: '2' },
    scheduler: { target: { type: 'rocket' }, permissions: [] },
  }
  expect([readWorkflowTarget(broken), readScheduleOwner(broken)]).toEqual([undefined, undefined])
  expect(() => readScheduleTarget(broken)).toThrow(
    'unknown scheduler target type "rocket"; known types: model-session, background-job, maintenance, notification',
  )
  expect(() => readSchedulePermissions(broken)).toThrow('scheduler permissions must be an object')
})

test('a policy is looked for by its first name everywhere before its second', () => {
  // "b" stands in two places, and the one in the policy wins. With "a" asked for first, the root
  // is reached before "b" is tried at all.
  const metadata = { a: 'root', scheduler: { b: 'scheduler', policy: { b: 'policy' } } }
  expect(metadataValue(metadata, ['b'])).toBe('policy')
  expect(metadataValue(metadata, ['a'], ['b'])).toBe('root')
})

test('what the store keeps in the metadata comes back as it was said', () => {
  expect(hubScheduleMetadata({})).toBe(undefined)
  const said = { createdBy: 'ana', cwd: '/repo/api', runtimeOptions: {}, webhookEnabled: false, metadata: { mine: 1 } }
  const metadata = hubScheduleMetadata(said)
  expect(metadata).toMatchObject({ __hubRuntimeOptions: {}, webhookEnabled: false, mine: 1 })
  expect(toHubInput({ metadata } as unknown as Parameters<typeof toHubInput>[0])).toMatchObject(said)
})
