/*
 * Checks how the model list is read, with a stub in place of `fetch`, so that each case is just a
 * body and a status.
 */
import { expect, test } from 'vitest'
import { listOpenAICodexModels } from './index.ts'

const list = (body: unknown, status = 200) =>
  listOpenAICodexModels({ accessToken: 'secret-token', fetchImpl: async () => Response.json(body, { status }) })

// In the last row the empty list still wins over `reasoning_levels`, since only null or undefined
// passes on to the next field.
test.each([
  [{ supported_reasoning_levels: [{ effort: 'low' }, { level: 'high' }, 'max', {}, 7] }, ['low', 'high', 'max']],
  [{ supported_reasoning_levels: null, reasoning_efforts: { low: true, medium: {}, high: false } }, ['low', 'medium']],
  [{ supported_reasoning_levels: [], reasoning_levels: ['low'] }, undefined],
])('a model of a plan thinks as %j says', async (entry, reasoningEfforts) => {
  const models = [{ slug: 'gpt', visibility: 'list', ...entry }, { slug: 'hidden', visibility: 'hide' }, { slug: 7 }]
  expect(await list({ models })).toEqual([{ id: 'gpt', name: 'gpt', ...(reasoningEfforts && { reasoningEfforts }) }])
})

// The first body repeats the access token, which must not reach the error message. In the last row
// the model lacks `visibility: 'list'`, so nothing usable remains.
test.each([
  ['refuses', 'Who is secret-token?', 403, '(HTTP 403): "Who is [redacted]?"'],
  ['answers something else', { data: [] }, 200, 'returned no `models` array'],
  ['has no model for the person', { models: [{ slug: 'hidden' }] }, 200, 'listed no usable models'],
])('a service that %s has no empty list', async (_, body, status, message) => {
  await expect(list(body, status)).rejects.toThrow(message)
})
