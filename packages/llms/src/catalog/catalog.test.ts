import { expect, test } from 'vitest'
import {
  fallbackModelInfo,
  getGeneratedModelsForProvider,
  getGeneratedProviderModels,
  modelInfoToGateway,
  resolveProviderModelCatalogKeys,
  sortModelsByReleaseDate,
} from './index.ts'

test('the newest model comes first, and models of one day by their ids', () => {
  const sorted = sortModelsByReleaseDate({
    undated: { id: 'undated' },
    b: { id: 'b', releaseDate: '2026-03-01' },
    a: { id: 'a', releaseDate: '2026-03-01' },
    new: { id: 'new', releaseDate: '2026-04' },
  })
  expect(Object.keys(sorted)).toEqual(['new', 'a', 'b', 'undated'])
})

test('every model of the generated table can be offered to an agent', () => {
  const providers = getGeneratedProviderModels()
  expect(Object.keys(providers)).toEqual(['anthropic', 'deepseek', 'openai', 'openrouter'])
  for (const [providerId, models] of Object.entries(providers)) {
    expect(Object.keys(getGeneratedModelsForProvider(providerId)).toSorted()).toEqual(Object.keys(models).toSorted())
    for (const [id, info] of Object.entries(models)) {
      expect(info).toMatchObject({ id, name: expect.any(String), capabilities: expect.arrayContaining(['tools']) })
    }
  }
  expect(getGeneratedModelsForProvider('nobody')).toEqual({})
})

test('a provider finds its models under the id of the table', () => {
  expect(resolveProviderModelCatalogKeys('openai-native')).toEqual(['openai', 'openai-native'])
  expect(resolveProviderModelCatalogKeys('openai')).toEqual(['openai'])
  expect(resolveProviderModelCatalogKeys('nousResearch')).toEqual(['nousresearch', 'nousResearch'])
  expect(resolveProviderModelCatalogKeys('anthropic')).toEqual(['anthropic'])
})

test('an unlisted default model of a compatible endpoint gets cautious limits', () => {
  expect(fallbackModelInfo('m')).toEqual({ id: 'm', name: 'm' })
  const limits = { id: 'm', name: 'm', contextWindow: 128_000, maxInputTokens: 128_000 }
  const family = 'openai-compatible'
  expect(fallbackModelInfo('m', { id: 'x', family })).toEqual({
    ...limits,
    capabilities: ['streaming', 'tools', 'images'],
  })
  expect(fallbackModelInfo('m', { id: 'qwen', family })).toEqual({
    ...limits,
    family: 'qwen',
    capabilities: ['prompt-cache'],
  })
})

test('the gateway form keeps what the gateway knows and leaves out what is not set', () => {
  const bare = modelInfoToGateway('p', {
    id: 'm',
    capabilities: ['files', 'structured_output'],
    pricingWindows: [],
    family: '',
  })
  expect(bare).toMatchObject({ id: 'm', name: 'm', providerId: 'p', capabilities: ['text', 'structured-output'] })
  expect(bare.metadata).toBeUndefined()

  const full = modelInfoToGateway('p', {
    id: 'm',
    maxTokens: 5,
    pricing: { input: 1 },
    metadata: { reasoningDefaultOn: false },
  })
  expect(full).toMatchObject({
    maxOutputTokens: 5,
    capabilities: ['text'],
    metadata: { pricing: { input: 1 }, reasoningDefaultOn: false },
  })
})
