import { expect, test } from 'vitest'
import { ScriptedModel } from '../../../../test/support/scriptedModel.ts'
import {
  buildGatewayProviderOptions,
  resolveRuntimeConfig,
  summarizeModelRequest,
  toGatewayCapabilities,
} from './index.ts'

test('a configuration that names a model gets it from the gateway and keeps no key', () => {
  const model = new ScriptedModel()
  const config = { sessionId: 's', providerId: 'p', modelId: 'm', apiKey: 'k', baseUrl: 'u' }
  const resolved = resolveRuntimeConfig(config, ({ providerConfigs }) => {
    expect(providerConfigs).toEqual([{ providerId: 'p', apiKey: 'k', baseUrl: 'u' }])
    return { createAgentModel: () => model }
  })
  expect(resolved).toEqual({ sessionId: 's', model, messageModelInfo: { id: 'm', provider: 'p' } })
  expect(resolveRuntimeConfig(resolved, () => expect.unreachable())).toBe(resolved)
})

test.each([
  [
    { providerId: 'bedrock', region: 'r', aws: { accessKey: 'a', secretKey: 's' }, useGlobalInference: true },
    { region: 'r', accessKeyId: 'a', secretAccessKey: 's', useGlobalInference: true },
  ],
  [
    { providerId: 'vertex', region: 'r', gcp: { projectId: 'p' } },
    { project: 'p', projectId: 'p', location: 'r', region: 'r' },
  ],
  [
    { providerId: 'x', clientType: 'openai-compatible', azure: { apiVersion: '1' }, codex: { a: 1 } },
    { apiVersion: '1' },
  ],
  [{ providerId: 'x', clientType: 'anthropic', azure: { apiVersion: '1' } }, {}],
  [{ providerId: 'openai-codex-cli', codex: { sandbox: false, home: undefined } }, { sandbox: false }],
])('the connection %j gives its provider only its own options', (config, options) => {
  expect(buildGatewayProviderOptions(config)).toStrictEqual(options)
})

test.each([
  [
    ['images', 'tools', 'structured_output'],
    ['images', 'tools', 'structured-output', 'text'],
  ],
  [['audio', 'streaming'], ['text']],
  [[], undefined],
])('the capabilities %j are %j to the gateway', (capabilities, names) => {
  expect(toGatewayCapabilities(capabilities)).toEqual(names)
})

test('the size of a request is that of its text, and tool results are counted apart', () => {
  const content = [
    { type: 'tool-result' as const, toolCallId: 'c', toolName: 't', output: '0123456789' },
    { type: 'tool-call' as const, toolCallId: 'c', toolName: 't', input: { a: 1 } },
    { type: 'image' as const, image: 'AAAA' },
  ]
  const message = { id: 'm', role: 'tool' as const, createdAt: 0, content }
  expect(summarizeModelRequest({ systemPrompt: 'abc', messages: [message], tools: [] })).toMatchObject({
    messageCount: 1,
    visibleTextChars: 20,
    estimatedTextTokens: 5,
    toolResultCount: 1,
    maxToolResultChars: 10,
  })
})
