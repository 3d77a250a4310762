/*
 * Drives the settings service through its channels, as a window would, on a throwaway base. `open`
 * starts it with a fixed list of settings and hands back the caller, the recorded broadcasts and
 * `start`. The damage tests depend on order: a broken file has to be on disk before `start` turns
 * it into a notice, and writing to the notice's setting clears it.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonFile } from '@loomdesk/engine-shared/storage'
import { damagedFiles, lostSettings, restoredSettings } from '@loomdesk/ipc/areas/config'
import { language, safeMode, uiZoom } from '@loomdesk/ipc/areas/system'
import { expect, onTestFinished, test, vi } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openConfig } from './index.ts'

const settings = [damagedFiles, language, lostSettings, restoredSettings, safeMode, uiZoom]

function open(base = openTestBase()) {
  const { channels, start, dispose } = openConfig({ ...base, listSettings: () => settings })
  onTestFinished(dispose)
  return { invoke: connectWindow(channels), events: base.events, start }
}

test('a setting that one interface changes is told to all, and a value that it cannot have is refused', async () => {
  const { invoke, events } = open()
  expect(await invoke('config:get', { key: 'ui.zoom' })).toBe(1)
  await invoke('config:set', { key: 'ui.zoom', value: 1.25 })
  expect(events).toMatchObject([{ kind: 'config-changed', payload: { keys: ['ui.zoom'] } }])
  // The refused 99 must leave the earlier 1.25 in place, which the last line checks.
  await expect(invoke('config:set', { key: 'ui.zoom', value: 99 })).rejects.toThrow('between 0.75 and 1.5')
  expect(await invoke('config:get', { key: 'ui.zoom' })).toBe(1.25)
})

// A key is refused if the list lacks it or if its setting is changed by a service. Both errors
// quote the key, so matching on it covers either case.
test.each(['support.safeMode', 'providers', '__loomdeskConfigVersion'])('no interface reaches "%s"', async (key) => {
  const { invoke } = open()
  await expect(invoke('config:get', { key })).rejects.toThrow(key)
  await expect(invoke('config:set', { key, value: {} })).rejects.toThrow(key)
})

test.each([
  ['lost', lostSettings],
  ['restored', restoredSettings],
])('people hear that their settings are %s, until they have read it', async (outcome, { key }) => {
  vi.spyOn(process, 'emitWarning').mockReturnValueOnce()
  const base = openTestBase()
  const path = join(base.dataDir, 'config.json')
  // The closing brace is missing, so the file cannot be parsed. Whether a `.last-good` copy lies
  // beside it decides between "restored" and "lost".
  writeFileSync(path, '{"permissions.bashDeny":["git push"')
  if (outcome === 'restored') writeFileSync(`${path}.last-good`, '{}')
  const { invoke, start } = open(base)
  await start()
  expect(await invoke('config:get', { key })).toBe(`${path}.corrupt-0`)
  // As the page's request arrives, which JSON has been through.
  await invoke('config:set', { key })
  expect(await invoke('config:get', { key })).toBeUndefined()
})

test('people hear of each file of theirs that was damaged, before and after the start, until they have read it', async () => {
  const base = openTestBase()
  const damage = (name: string) => {
    const path = join(base.dataDir, name)
    writeFileSync(path, '{"version":1,"fold')
    readJsonFile(path)
    return `${path}.corrupt-0`
  }
  const { invoke, start } = open(base)
  // This happens before `start` subscribes, so the subscription also has to deliver earlier
  // damage.
  const early = damage('folders.json')
  // Another notice tells of those.
  damage('account.db')
  await start()
  const late = damage('monitors.json')
  const read = () => invoke('config:get', { key: damagedFiles.key })
  // Notices are stored without anyone awaiting them, hence the poll.
  await expect.poll(read).toEqual([early, late])
  await invoke('config:set', { key: damagedFiles.key, value: [] })
  expect(await read()).toEqual([])
})
