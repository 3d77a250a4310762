/*
 * Runs the hook `useHelperModel` against a table of settings, each row with the expected
 * `isConfigured`. Keys that a row leaves out are answered with undefined, as if nobody had chosen
 * anything.
 */
import type { ChannelRequest } from '@loomdesk/ipc'
import { renderHook, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { useHelperModel } from './useHelperModel.ts'

const model = { providerId: 'p', modelId: 'm' }

test.each<[isConfigured: boolean, settings: Record<string, unknown>]>([
  [true, { 'models.auxiliaryAgent': { mode: 'fixed', ...model } }],
  [true, { 'models.auxiliary': model }],
  [true, { 'models.auxiliaryAgent': { mode: 'session' }, 'models.primaryAgent': { mode: 'fixed', ...model } }],
  [true, { 'models.primaryAgent': { mode: 'most_used' }, 'chat.lastModel': model }],
  // What an older version stood for no longer counts.
  [false, { 'models.auxiliaryAgent': { mode: 'session' }, 'models.auxiliary': model }],
  [false, { 'models.auxiliaryAgent': new Error('It is damaged.'), 'chat.lastModel': model }],
])('a helper model is there: %s, for %j', async (isConfigured, settings) => {
  const asked = new Set<string>()
  bridge.answer({
    'config:get'({ key }: ChannelRequest<'config:get'>) {
      asked.add(key)
      // An `Error` in the table stands for a setting that cannot be read. In the last row it
      // outweighs the last model, which would otherwise be enough.
      if (settings[key] instanceof Error) throw settings[key]
      return settings[key]
    },
  })
  const { result } = renderHook(useHelperModel)
  // Waits until all four settings have been asked for, so that the result is not judged before the
  // hook has its answers.
  await waitFor(() => expect(asked.size).toBe(4))
  await waitFor(() => expect(result.current).toEqual({ isConfigured, isLoading: false }))
})
