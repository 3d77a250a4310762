/*
 * Runs one assistant message through the middleware and compares the details that end up on the
 * message itself. The pieces `b` and `c` share index 1 and have no type, so they join across the
 * text between them and take the later signature.
 */
import { MockLanguageModelV3 } from 'ai/test'
import { expect, test } from 'vitest'
import { returnReasoningDetails } from './reasoningDetails.ts'

test('a signed thought goes back whole, even when its pieces arrived around a text', async () => {
  const content = [
    thought({ index: 0, text: 'a', signature: '1' }, { index: 1, text: 'b' }),
    { type: 'text' as const, text: 'I look.' },
    thought({ index: 1, text: 'c', signature: '2' }),
  ]
  const params = { prompt: [{ role: 'assistant' as const, content }] }
  const model = new MockLanguageModelV3()
  const transformed = await returnReasoningDetails.transformParams?.({ type: 'stream', params, model })
  expect(transformed?.prompt[0]?.providerOptions?.openaiCompatible).toEqual({
    reasoning_details: [
      { index: 0, text: 'a', signature: '1' },
      { index: 1, text: 'bc', signature: '2' },
    ],
  })
})

/**
 * The `text` can stay empty, since only the details under `openaiCompatible` are read.
 */
function thought(...details: Record<string, string | number>[]) {
  return { type: 'reasoning' as const, text: '', providerOptions: { openaiCompatible: { reasoning_details: details } } }
}
