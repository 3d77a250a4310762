/*
 * Sends one fixed series of requests through the diagnosis and checks how each is classified. The
 * sessions, the counters and the latest diagnosis live in the tested module, so the steps build on
 * one another: adding or moving one changes the results after it and the totals at the end.
 */
import { expect, test } from 'vitest'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { diagnosePromptCache, getLatestPromptCacheDiagnostic, getPromptCacheMetrics } from './promptCacheDiagnosis.ts'

const tool = (name: string) => ({ name, description: '', inputSchema: { type: 'object' } })
const [read, write] = [tool('read_files'), tool('write_files')]

/**
 * Reads the latest diagnosis, not the returned one. A request without a session leaves the latest
 * untouched, so the first step sees undefined only because nothing was diagnosed before it.
 */
function ask(request: Partial<GatewayRequest>, capabilities?: string[]) {
  const manifest = { id: 'acme', name: 'Acme', defaultModelId: 'm', models: [] }
  const context: ProviderCallContext = {
    provider: manifest,
    config: { providerId: 'openai-compatible', routingProviderId: 'acme', accountId: 'mine' },
    model: { id: 'm', name: 'M', providerId: 'acme', capabilities },
  }
  const session = { metadata: { sessionId: 's1' }, systemPrompt: 'You help.', tools: [read, write], messages: [] }
  diagnosePromptCache({ providerId: 'openai-compatible', modelId: 'm', ...session, ...request }, context)
  const { classification, changedSegments } = getLatestPromptCacheDiagnostic() ?? {}
  return [classification, changedSegments]
}

test('each request is compared with the one before it in its session', () => {
  expect(ask({ metadata: undefined })).toEqual([undefined, undefined])
  expect(ask({})).toEqual(['baseline', []])
  expect(ask({ metadata: { sessionId: 's2' }, systemPrompt: 'You draw.' })).toEqual(['baseline', []])
  // Both tools are new objects, the second with a new schema object too. Equal content gives equal
  // digests, so the request counts as stable.
  expect(ask({ tools: [{ ...read }, { ...write, inputSchema: { type: 'object' } }] })).toEqual(['stable', []])
  expect(ask({ tools: [write, read] })).toEqual(['reorder', ['tools']])
  expect(ask({ tools: [write], systemPrompt: 'You write.' })).toEqual(['legitimate_change', ['systemPrompt', 'tools']])
  // A capability list without "prompt-cache" decides the class, yet the segments that differ from
  // the request before are still told.
  expect(ask({}, ['text'])).toEqual(['not_supported', ['systemPrompt', 'tools']])
  // The request of session s2 has a sequence of its own, so this is the fifth of s1.
  expect(getLatestPromptCacheDiagnostic()).toMatchObject({
    providerId: 'acme',
    accountId: 'mine',
    strategy: 'unknown',
    sequence: 5,
  })
  const metadata = { sessionId: 's1', memory: ['Use pnpm'], rules: 'Be brief', cacheStrategy: 'pinned' }
  expect(ask({ metadata })).toEqual(['legitimate_change', ['rules', 'memory']])
  expect(ask({ metadata: { ...metadata, memory: ['Use npm'] } })).toEqual(['legitimate_change', ['memory']])
  expect(getLatestPromptCacheDiagnostic()).toMatchObject({ strategy: 'pinned' })
  const counters = { baselines: 2, stable: 1, legitimateChanges: 3, reorders: 1, notSupported: 1 }
  expect(getPromptCacheMetrics()).toEqual({ observations: 8, ...counters })
})
