/*
 * Drives the configuration tool as an agent would, and checks three things after each step: the
 * stored state, the error the agent gets, and the confirmation cards the person saw. Taking the
 * cards also empties them, so each check covers what has happened since the one before.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openToolUser } from '../../../test/support/toolUser.ts'

test('an agent changes settings for its person, and takes back what nobody has changed since', async () => {
  const { call, create, decide, events, invoke, takeCards } = await openToolUser()
  const sessionId = await create('auto')
  const change = async (input: object) => JSON.parse(await call(sessionId, 'loom_config', input))
  const english = { action: 'set', key: 'language', value: 'en' }

  decide('deny')
  await expect(change(english)).rejects.toThrow('denied')
  expect(await invoke('config:get', { key: 'language' })).toBe('es')
  decide('allow_session')
  await change(english)
  // Two cards for the same input: the one that was denied and the one that was allowed.
  expect(takeCards().map(({ input }) => input)).toEqual([english, english])
  expect(events).toContainEqual(expect.objectContaining({ payload: { keys: expect.arrayContaining(['language']) } }))
  await change({ action: 'undo' })
  expect(await invoke('config:get', { key: 'language' })).toBe('es')

  const { changeId } = await change(english)
  // Only the undo has a card. Setting English again asks nothing, because that same input was
  // allowed for the session.
  expect(takeCards().map(({ input }) => input)).toEqual([{ action: 'undo', key: 'language', value: 'es' }])
  await invoke('config:set', { key: 'language', value: 'es' })
  // The value is now "es" while the history expects "en", so the undo is refused, and before
  // anybody is asked.
  await expect(change({ action: 'undo', changeId })).rejects.toThrow('Somebody has changed it since')
  expect(takeCards()).toEqual([])

  await expect(change({ ...english, value: 'xx' })).rejects.toThrow('"language" cannot be that')
  await expect(change({ action: 'set', key: 'permissions.bashAllow', value: ['*'] })).rejects.toThrow('user alone')
  await expect(change({ action: 'set', key: 'providers', value: [] })).rejects.toThrow('There is no setting')
  const { settings } = await change({ action: 'inspect' })
  expect(settings).toContainEqual({ key: 'ui.zoom', value: 1, canChange: true })
  // Refused changes and the inspection have shown no card.
  expect(takeCards()).toEqual([])
})

test('an agent edits the profiles of others, and the person hears when one may do more', async () => {
  const { call, create, dataDir, events, invoke, takeCards } = await openToolUser()
  const sessionId = await create('auto')
  const change = async (input: object) => JSON.parse(await call(sessionId, 'loom_config', input))
  const profile = { name: 'Tester', scope: 'global', description: 'Tests', models: [], systemPrompt: 'Test.' }
  const save = (tools?: string[]) => change({ action: 'save_profile', profile: { ...profile, tools } })
  const wasWidened = () => takeCards().map(({ input }) => (input as { widens?: true }).widens === true)

  await save(['read_files', 'editor'])
  await save(['read_files'])
  await save(['read_files', 'run_commands'])
  await save()
  await save(['read_files'])
  // In order: a new profile counts as wider; dropping "editor" does not; "run_commands" is new;
  // leaving the list out allows all tools; going from all to one is narrower.
  expect(wasWidened()).toEqual([true, false, true, true, false])
  expect(events).toContainEqual(expect.objectContaining({ kind: 'profiles-changed', payload: { scope: 'global' } }))

  const file = join(dataDir, 'agents', 'Tester.yml')
  // A comment in the file is no field of the profile, so it can come back only if the text of the
  // file was kept.
  const withNote = readFileSync(file, 'utf8').replace('name:', '# Ask Ana first.\nname:')
  writeFileSync(file, withNote)
  await change({ action: 'delete_profile', name: 'Tester' })
  await change({ action: 'undo' })
  expect(readFileSync(file, 'utf8')).toBe(withNote)
  expect((await invoke('profile:list', {})).profiles).toMatchObject([{ ...profile, tools: ['read_files'] }])

  writeFileSync(join(dataDir, 'agents', 'broken.yml'), 'no profile')
  // One unreadable file stops the edit of any profile, even of one that reads well.
  await expect(save()).rejects.toThrow('Fix unreadable profiles first')
})

test('what an agent has changed of a project is taken back there, and not in another one', async () => {
  const { call, create, invoke, root, takeCards } = await openToolUser()
  const elsewhere = join(root, 'elsewhere')
  mkdirSync(elsewhere)
  const [here, there] = [await create('auto'), await create('auto', elsewhere)]
  const profile = { name: 'Tester', scope: 'project', description: 'Tests', models: [], systemPrompt: 'Test.' }
  await call(here, 'loom_config', { action: 'save_profile', profile })
  await call(here, 'loom_config', { action: 'delete_profile', name: 'Tester', scope: 'project' })
  takeCards()
  // The history is shared by all sessions, so the last change is found from here, too, but its
  // project is another one.
  await expect(call(there, 'loom_config', { action: 'undo' })).rejects.toThrow('belongs to the project in')
  expect(takeCards()).toEqual([])
  await call(here, 'loom_config', { action: 'undo' })
  const list = async (sessionId: string) =>
    (await invoke('profile:list', { sessionId })).profiles.filter(({ scope }) => scope === 'project')
  expect([await list(here), await list(there)]).toMatchObject([[profile], []])
  // Taking back what was made is a deletion, and the card says so.
  await call(here, 'loom_config', { action: 'undo' })
  expect(takeCards().at(-1)?.input).toMatchObject({ action: 'delete_profile', name: 'Tester' })
  expect(await list(here)).toEqual([])
})

test('with a damaged history, nothing is changed that could not be taken back', async () => {
  // The id must be a string, so this entry makes the whole history unreadable.
  const { call, create, invoke, takeCards } = await openToolUser({ 'configurationTool.history': [{ id: 1 }] })
  const change = call(await create('auto'), 'loom_config', { action: 'set', key: 'language', value: 'en' })
  // The setting itself is fine. The error names the history, which is read before the person is
  // asked.
  await expect(change).rejects.toThrow('configurationTool.history')
  expect(await invoke('config:get', { key: 'language' })).toBe('es')
  expect(takeCards()).toEqual([])
})

test('a deleted profile comes back, also from when profiles had one model', async () => {
  // Has a providerId of its own and no models, which reading the history turns into a list with
  // one model. Without "after", the entry stands for a deletion.
  const before = { name: 'Old', scope: 'global', description: 'Works', systemPrompt: 'Work.', providerId: 'ollama' }
  const history = [{ id: 'a', changedAt: 1, before }]
  const { call, create, invoke } = await openToolUser({ 'configurationTool.history': history })
  await call(await create('auto'), 'loom_config', { action: 'undo' })
  expect((await invoke('profile:list', {})).profiles).toMatchObject([
    { name: 'Old', models: [{ providerId: 'ollama' }] },
  ])
})
