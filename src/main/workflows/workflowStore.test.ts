/*
 * Runs the store against a real workflows.json. A test often opens a second store on the folder of
 * the first, which shows what reached the file rather than what an instance remembers, and also
 * plays the part of another process. The cases cover numbering and pruning, concurrent saves,
 * entries that fail validation, and what belongs to plug-ins or automations.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkflowSaveInput } from '@loomdesk/ipc/areas/workflow'
import { expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { WorkflowStore } from './workflowStore.ts'

const step = { id: 'look', kind: 'inspect', objective: 'Look', maxIterations: 5 } as const
const input = (id: string, changes: Partial<WorkflowSaveInput> = {}): WorkflowSaveInput => ({
  id,
  version: 1,
  name: id,
  profileId: 'session',
  modelId: 'session',
  steps: [step],
  ...changes,
})

/**
 * Called without a folder it starts on a new one; given the folder of an earlier call, it opens
 * another store on the same file.
 */
function open(folder = useFolder(), findUser?: (id: string, version: number) => string | undefined) {
  const path = join(folder, 'workflows.json')
  const warn = vi.fn<(facts: object, message: string) => void>()
  return { folder, path, warn, store: new WorkflowStore({ path, warn, findUser }) }
}

test('each save is a new version, of which the newest twenty stay and those that somebody runs', async () => {
  const { store, folder } = open(undefined, (id, version) => (id === 'a' && version === 2 ? 'Nightly' : undefined))
  await store.save(input('b'))
  for (let count = 0; count < 25; count += 1) await store.save(input('a'))
  const rows = open(folder).store.list()
  // Versions 25 down to 6 are the newest twenty. Of the older ones, only 2 has a user, and "b" is
  // not touched by the pruning of "a".
  expect(rows.map(({ id, version }) => `${id}${version}`)).toEqual([
    ...Array.from({ length: 20 }, (_, index) => `a${25 - index}`),
    'a2',
    'b1',
  ])
  // The save stored 20 for both limits, but reading turns the units into null for a workflow that
  // no plug-in brought.
  expect(rows[0]).toMatchObject({ maxUnitsPerRun: null, maxRunsPerSchedule: 20 })
  // This throws at the call itself, while the two saves below fail inside the change and so reject
  // their promise.
  expect(() => store.delete('a', 2)).toThrow('Nightly')
  await expect(store.save(input('a', { isNew: true }))).rejects.toThrow('already a workflow "a"')
  await expect(store.save(input('a', { steps: [] }))).rejects.toThrow('workflow_steps_out_of_bounds')
  expect(store.listVersions('a').at(-1)).toBe(25)
})

test('two processes that save at the same time lose nothing', async () => {
  const { store, folder } = open()
  const other = open(folder).store
  const names = Array.from({ length: 10 }, (_, index) => String(index))
  // Both stores write to one file, so each save has to build on what the other has just written.
  await Promise.all(names.flatMap((name) => [store.save(input(`a${name}`)), other.save(input(`b${name}`))]))
  expect(store.list()).toHaveLength(20)
})

test('a workflow of a newer build hides no other, and keeps its place in the file and its number', async () => {
  const { store, path, folder } = open()
  await store.save(input('a'))
  const file = JSON.parse(readFileSync(path, 'utf8'))
  // Having no steps makes it fail validation here, and the extra key shows whether the entry is
  // written back whole.
  const newer = { ...file.workflows[0], version: 7, steps: [], dances: true }
  writeFileSync(path, JSON.stringify({ ...file, workflows: [newer, ...file.workflows] }))
  const next = open(folder)
  expect(next.store.list()).toHaveLength(1)
  await next.store.save(input('a'))
  // Version 7 is not listed, yet it counts for the numbering: the higher of 1 and 7, plus 1, is 8.
  expect(next.store.listVersions('a')).toEqual([1, 8])
  expect(JSON.parse(readFileSync(path, 'utf8')).workflows[0]).toEqual(newer)
  expect(next.warn).toHaveBeenCalledWith(expect.objectContaining({ id: 'a', version: 7 }), expect.any(String))
})

test('what plug-ins and automations have goes with them, and nothing else', async () => {
  const { store } = open()
  await store.save(input('mine'))
  const [definition] = [store.get('mine', 1)!]
  const budget = { maxRunsPerSchedule: 1, maxUnitsPerRun: 3 }
  await store.replacePluginWorkflows('p', '1.0', [{ ...definition, id: 'theirs', budget }])
  await store.replacePluginWorkflows('q', '1.0', [{ ...definition, id: 'others' }])
  expect(store.get('theirs', 1)).toMatchObject({ budget, provenance: { pluginId: 'p' } })
  // Both calls fail before the file is changed, the second because one id and version comes twice.
  expect(() => store.replacePluginWorkflows('p', '2.0', [{ ...definition, name: '' }])).toThrow('identity_required')
  expect(() => store.replacePluginWorkflows('p', '2.0', [definition, definition])).toThrow('already_registered')
  await store.removePluginWorkflows('p')
  await store.markAutomationOwned('mine', 1, 'nightly')
  expect(await store.deleteAutomationOwned('mine', 1, 'daily')).toBe(false)
  // "theirs" went with plug-in "p". The wrong owner "daily" left "mine" in place.
  expect(store.list().map(({ id }) => id)).toEqual(['mine', 'others'])
  expect(await store.deleteAutomationOwned('mine', 1, 'nightly')).toBe(true)
})
