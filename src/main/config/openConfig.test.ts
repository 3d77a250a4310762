import { language, safeMode, uiZoom } from '@loomdesk/ipc/areas/system'
import { expect, onTestFinished, test } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openConfig } from './index.ts'

function open() {
  const base = openTestBase()
  const { channels, dispose } = openConfig({ ...base, listSettings: () => [language, safeMode, uiZoom] })
  onTestFinished(dispose)
  return { invoke: connectWindow(channels), events: base.events }
}

test('a setting that one interface changes is told to all, and a value that it cannot have is refused', async () => {
  const { invoke, events } = open()
  expect(await invoke('config:get', { key: 'ui.zoom' })).toBe(1)
  await invoke('config:set', { key: 'ui.zoom', value: 1.25 })
  expect(events).toMatchObject([{ kind: 'config-changed', payload: { keys: ['ui.zoom'] } }])
  await expect(invoke('config:set', { key: 'ui.zoom', value: 99 })).rejects.toThrow('between 0.75 and 1.5')
  expect(await invoke('config:get', { key: 'ui.zoom' })).toBe(1.25)
})

test.each(['support.safeMode', 'providers', '__loomdeskConfigVersion'])('no interface reaches "%s"', async (key) => {
  const { invoke } = open()
  await expect(invoke('config:get', { key })).rejects.toThrow(key)
  await expect(invoke('config:set', { key, value: {} })).rejects.toThrow(key)
})
