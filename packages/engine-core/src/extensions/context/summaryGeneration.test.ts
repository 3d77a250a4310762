/*
 * Runs summary generation against a local model server whose scripted answers depend on what each
 * request asks for. The tests go through sumUp, which resolves the connection and leaves retries
 * to the recovery. The first request has a limit of 20,000 tokens, 4,000 for the summary and
 * 16,000 for thoughts; the limit of a retry depends on the failure.
 */
import { expect, test } from 'vitest'
import { type AnswerPart, startModelServer } from '../../../../../test/support/modelServer/index.ts'
import { generateSummaryWithRecovery, resolveSummarizerConfig } from './summaryGeneration.ts'

const OWN_TOKENS = 4_000

function sumUp(connection: { providerId: string; modelId: string; baseUrl: string }): Promise<string> {
  const activeProviderConfig = { ...connection, apiKey: 'sk-pretend' }
  return generateSummaryWithRecovery({
    providerConfig: resolveSummarizerConfig({ activeProviderConfig, maxOutputTokens: OWN_TOKENS }),
    messagesToFold: [{ role: 'user', content: 'How is it?' }],
    buildRequest: (messages) => JSON.stringify(messages),
    onUsage() {},
  })
}

test.each([
  ['always thinks', 'anthropic', 'claude-opus-5-5', '"disabled"'],
  ['knows no effort "none"', 'openai-native', 'gpt-6-sol', '"none"'],
  ['knows no efforts', 'openai-compatible', 'pretend-large', '"reasoning_effort"'],
])('a model that %s sums up after 15,000 tokens of thoughts', async (_, providerId, modelId, refused) => {
  await using server = await startModelServer({ strict: true })
  server.play([
    ({ body }) => {
      // The request passes only if it does not send the setting that this model refuses.
      if (JSON.stringify(body).includes(refused)) return { fail: 400 }
      const hasRoom = Number(body.max_tokens ?? body.max_output_tokens) > 15_000
      return [{ think: 'A thought. '.repeat(5_500) }, hasRoom ? 'All is well.' : { end: 'max-tokens' }]
    },
  ])
  await expect(sumUp({ providerId, modelId, baseUrl: server.url })).resolves.toBe('All is well.')
  // A cut answer would be asked for again with 52,000 tokens and succeed too, so only the count
  // shows that the first limit was enough.
  expect(server.requests).toHaveLength(1)
})

// A cut answer raises the share for thoughts to 48,000, which makes 52,000 in all. A status of 400
// sets that share to 0.
test.each<[string, AnswerPart, number]>([
  ['more room after it was cut', { end: 'max-tokens' }, 52_000],
  ['none but its own after a refusal', { fail: 400, message: 'max_tokens is above 8192' }, OWN_TOKENS],
])('a summary gets %s', async (_, failure, expected) => {
  await using server = await startModelServer()
  const limits: number[] = []
  server.play([
    ({ body }) => {
      limits.push(Number(body.max_tokens))
      return limits.length === 1 ? failure : 'All is well.'
    },
  ])
  const connection = { providerId: 'openai-compatible', modelId: 'pretend-large', baseUrl: server.url }
  await expect(sumUp(connection)).resolves.toBe('All is well.')
  expect(limits).toEqual([20_000, expected])
})
