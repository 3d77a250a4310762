/*
 * Pins down which source wins when the person, the provider and the engine's model data disagree
 * about a model's window, reasoning, price or abilities. The first tests spread a few fields over
 * one bare record and hand it straight to the resolvers or to the builder of options. The later
 * ones open test providers and go through stored records and invoked channels. No model data is
 * mocked here, so expected numbers such as 200,000 tokens depend on what the engine knows and
 * change with it.
 */
import { expect, test } from 'vitest'
import {
  resolveModelCapabilities,
  resolveModelContext,
  resolveModelPricing,
  resolveModelReasoning,
} from './modelFacts.ts'
import { buildModelOptions } from './modelOptions.ts'
import type { ProviderRecord } from './providerRecord.ts'
import { openTestProviders } from './testProviders.fixture.ts'

/**
 * It has no address, no catalogue id and no maps, so whatever a case finds comes from the fields
 * it adds or from the engine's data.
 */
const record: ProviderRecord = { id: 'p', type: 'openai-compatible', name: 'P', authMode: 'api-key', alias: 'p1' }
const KNOWN = 'claude-haiku-4-5'

// The provider's report of 1 is present in both cases and loses in both. In the second, a report
// rules out the catalogue lookup, so the 200,000 can only come from the fixed context, which would
// be skipped too if the record signed in with a plan.
test.each([
  ['what the person says', { manualModelContextWindows: { [KNOWN]: 5 } }, 5, 'manual'],
  ['what the engine knows', {}, 200_000, 'registry'],
])('%s counts before what the provider reports', (_name, fields, contextWindow, source) => {
  const reported = { reportedModelContextWindows: { [KNOWN]: 1 } }
  const resolved = resolveModelContext({ ...record, ...reported, ...fields }, KNOWN)
  expect(resolved).toMatchObject({ contextWindow, source, reportedContextWindow: 1 })
})

/**
 * The same report goes to two ids because their fallbacks differ: "m" belongs to no known family,
 * while "deepseek-flash" has family levels that step in when filtering leaves the report empty.
 */
const reports = (effortLevels: string[], canDisableThinking = false) => ({
  reportedModelReasoning: {
    m: { effortLevels, canDisableThinking },
    'deepseek-flash': { effortLevels, canDisableThinking },
  },
})

// Support that no request can express comes out as undefined, which is why the same Claude id
// yields nothing on the bare record, five levels through one router and three through another. Of
// " Ultra", "low" and "default_level" only "low" is left after filtering. That report also shadows
// the person's "optional", so thinking cannot be switched off there.
test.each([
  ['m', {}, undefined],
  ['constructor', {}, undefined],
  ['anthropic/claude-x', {}, undefined],
  [
    'anthropic/claude-x',
    { catalogId: 'openrouter' },
    { effortLevels: ['low', 'medium', 'high', 'xhigh', 'max'], canDisableThinking: false },
  ],
  [
    'anthropic/claude-x',
    { catalogId: 'requesty' },
    { effortLevels: ['low', 'medium', 'high'], canDisableThinking: false },
  ],
  [
    'm',
    { modelEffortScales: { m: 'low-high-max' } },
    { effortLevels: ['low', 'high', 'max'], canDisableThinking: false },
  ],
  ['m', { modelThinking: { m: 'optional' } }, undefined],
  [
    'm',
    { modelThinking: { m: 'optional' }, baseUrl: 'http://192.168.1.20:8000/v1' },
    { effortLevels: [], canDisableThinking: true },
  ],
  [
    'm',
    { ...reports([' Ultra', 'low', 'default_level']), modelThinking: { m: 'optional' } },
    { effortLevels: ['low'], canDisableThinking: false },
  ],
  ['deepseek-flash', reports(['ultra']), { effortLevels: ['low', 'high', 'max'], canDisableThinking: false }],
  [
    'deepseek-flash',
    { baseUrl: 'https://api.deepseek.com/v1' },
    { effortLevels: ['low', 'high', 'max'], canDisableThinking: true },
  ],
])('%s with %o thinks as %o', (modelId, fields, expected) => {
  // For "deepseek-flash" the family says that thinking can be disabled, but this survives only
  // with the service's own address. On the bare record the engine has no way to say it, hence
  // false.
  expect(resolveModelReasoning({ ...record, ...fields }, modelId)).toEqual(expected)
})

test('a price changes with its hours', () => {
  const [usual, dear] = [
    { input: 0.22, output: 0.66 },
    { input: 0.44, output: 1.32 },
  ]
  // The window covers weekdays only. The first moment asked for is a Sunday and the second a
  // Monday, both at 02:00, so the day alone decides between the usual and the dear price. On
  // Monday the next change is the end of the window, 04:00.
  const windows = [{ days: [1, 2, 3, 4, 5], startUtc: '01:00', endUtc: '04:00', pricing: dear }]
  const priced = { ...record, models: ['m'], modelPricing: { m: { pricing: usual, windows } } }
  const optionAt = (at: string) => buildModelOptions([priced], { includeHidden: false, at: new Date(at) })[0]
  expect(optionAt('2026-08-30T02:00Z')).toMatchObject({ pricing: usual, peak: undefined })
  const changes = { pricingChangesAt: '2026-08-31T04:00:00.000Z' }
  expect(optionAt('2026-08-31T02:00Z')).toMatchObject({ pricing: dear, peak: true, ...changes })
  // The catalogue knows the hours of this one.
  const known = buildModelOptions([{ ...record, models: ['deepseek-flash'] }], { includeHidden: false, at: new Date() })
  // The moment asked for is the current one, so the time of the next change differs from run to
  // run and only its presence can be checked.
  expect(known[0]?.pricingChangesAt).toEqual(expect.any(String))
})

// A service that lists the model uses its own price, so the router's 0.435 differs from the
// maker's 0.66. An unknown service falls back to the first priced model of that name. The last
// three get no price, because a plan or a server of one's own has no paying service.
test.each([
  ['its own service', { baseUrl: 'https://api.deepseek.com/v1' }, 'deepseek-v4-pro', { input: 0.66, output: 1.98 }],
  ['a router', { baseUrl: 'https://openrouter.ai/api/v1' }, 'deepseek/deepseek-v4-pro', { input: 0.435, output: 0.87 }],
  ['an unknown service', { baseUrl: 'https://models.example/v1' }, 'deepseek-v4-pro', { input: 0.66, output: 1.98 }],
  ['a plan', { type: 'zai-coding-plan' }, 'glm-5.3', undefined],
  ['LM Studio', { type: 'lmstudio' }, 'deepseek-v4-pro', undefined],
  ['a server in the next room', { baseUrl: 'http://192.168.1.20:8000/v1' }, 'deepseek-v4-pro', undefined],
] as const)('a model of %s has the price of that one', (_name, fields, modelId, expected) => {
  const { pricing } = resolveModelPricing({ ...record, ...fields }, modelId)
  // The guard lets undefined through for models without a price. Only input and output are
  // compared, so further fields of a catalogue price do not matter.
  expect(pricing && { input: pricing.input, output: pricing.output }).toEqual(expected)
})

test('who corrects one price keeps the others, and an empty window costs what the other hours do', () => {
  // Taken from the resolver itself, so the test holds whatever the catalogue charges.
  const [known] = [resolveModelPricing(record, KNOWN).pricing]
  const windows = [{ startUtc: '01:00', endUtc: '04:00', pricing: {} }]
  const corrected = { ...record, modelPricing: { [KNOWN]: { pricing: { output: 7 }, windows } } }
  const pricing = { ...known, output: 7 }
  // The window's empty price is filled from the merged one, so it also gets the corrected output
  // of 7 and not the catalogue's.
  expect(resolveModelPricing(corrected, KNOWN)).toEqual({ pricing, pricingWindows: [{ ...windows[0], pricing }] })
})

test('a price that nobody knows is open in the pickers, and adds nothing to the costs', async () => {
  const { providers } = openTestProviders()
  const { id: providerId } = await providers.upsertProvider({ type: 'openai-compatible', name: 'Deep' })
  await providers.updateRecord(providerId, () => ({ models: ['m'], modelPricing: { m: { pricing: { input: 3 } } } }))
  expect(providers.listModelOptions()[0]?.pricing).toEqual({ input: 3 })
  // The option leaves the unknown output price out, while the description used for costs puts 0 in
  // its place.
  expect(providers.describeModel({ providerId, modelId: 'm' })?.m?.pricing).toEqual({ input: 3, output: 0 })
})

test('capabilities are what the provider reports, else what is known, with what the person says of pictures', () => {
  // An empty report counts as none, so the catalogue answers for the known model.
  const reported = { ...record, reportedModelCapabilities: { new: ['reasoning'], [KNOWN]: [] } }
  const declared = { ...reported, modelVision: { new: 'yes', [KNOWN]: 'no' } } as const
  expect(resolveModelCapabilities(declared, 'new')).toEqual({ known: true, capabilities: ['reasoning', 'images'] })
  // The lookup shortens the catalogue's ids but not the id asked for, so a maker's name in front
  // of a known model finds nothing.
  expect(resolveModelCapabilities(reported, `maker/${KNOWN}`).known).toBe(false)
  expect(resolveModelCapabilities(declared, KNOWN).capabilities).toContain('tools')
  expect(resolveModelCapabilities(declared, KNOWN).capabilities).not.toContain('images')
  expect(resolveModelCapabilities(undefined, 'new')).toEqual({ known: false, capabilities: [] })
})

test('people choose what the pickers of all interfaces show, of models that exist', async () => {
  const { invoke, providers, notices } = openTestProviders()
  const { id } = await providers.upsertProvider({ type: 'openai-compatible', name: 'Deep' })
  const modelDisplayNames = { a: 'Model A' }
  await providers.updateRecord(id, () => ({ models: ['a', 'b'], hiddenModels: ['gone'], modelDisplayNames }))

  // "gone" is no longer among the models but may stay hidden because it already was. The repeated
  // "b" is stored once, as the hidden list further down shows.
  await invoke('provider:setHiddenModels', { id, hidden: ['gone', 'b', 'b'] })
  expect(notices).toEqual([{ ok: true, providerId: id, models: ['a', 'b'] }])
  // Only "a" is left here, since the match on a list also requires its length.
  expect(await invoke('provider:modelOptions')).toMatchObject([{ label: 'deep1-Model A' }])
  expect(await invoke('provider:allModelOptions')).toMatchObject([
    { hidden: undefined },
    { modelId: 'b', hidden: true },
  ])
  await expect(invoke('provider:setHiddenModels', { id, hidden: ['x', 'y'] })).rejects.toThrow(
    'Provider "Deep" never reported these models, so they cannot be hidden: x, y',
  )

  await invoke('provider:setModelAlias', { id, modelId: 'a', alias: ' Best ' })
  const corrected = await invoke('provider:setModelContext', { id, modelId: 'a', contextWindow: 1000 })
  expect(corrected).toMatchObject({
    aliases: { a: 'Best' },
    contexts: { a: { contextWindow: 1000 } },
    hidden: ['gone', 'b'],
  })
  await invoke('provider:setModelAlias', { id, modelId: 'a', alias: '' })
  // Null takes the person's value back. Nothing else knows a window for "a", so the source becomes
  // "unknown".
  const reset = await invoke('provider:setModelContext', { id, modelId: 'a', contextWindow: null })
  expect(reset).toMatchObject({ aliases: {}, contexts: { a: { source: 'unknown' } } })

  const model = { id, modelId: 'a' }
  await invoke('provider:setModelMaxSubagents', { ...model, maxSubagents: 16 })
  await invoke('provider:setModelThinking', { ...model, mode: 'optional', effortScale: 'low-high-max' })
  // Without a scale, the stored one survives.
  await invoke('provider:setModelThinking', { ...model, mode: 'always' })
  const declaration = { pricing: { output: 3 } }
  // The mode "always" replaced "optional" although no scale came with it. The catalogue has no
  // price for "a", so the effective price is just the declared output.
  expect(await invoke('provider:setModelPricing', { ...model, declaration })).toMatchObject({
    maxSubagents: { a: 16 },
    thinking: { a: 'always' },
    effortScales: { a: 'low-high-max' },
    pricing: { a: { declared: declaration, effective: { output: 3 } } },
  })
  // The stored scale "low-high-max" is split into its three levels, and any mode but "optional"
  // means that thinking cannot be disabled.
  expect(await invoke('provider:modelOptions')).toMatchObject([
    { reasoning: { effortLevels: ['low', 'high', 'max'], canDisableThinking: false } },
  ])
  await invoke('provider:setModelMaxSubagents', { ...model, maxSubagents: null })
  await invoke('provider:setModelThinking', { ...model, mode: 'auto', effortScale: 'none' })
  const empty = { pricing: {}, windows: [] }
  expect(await invoke('provider:setModelPricing', { ...model, declaration: empty })).toMatchObject({
    maxSubagents: {},
    thinking: {},
    effortScales: {},
    pricing: { a: {} },
  })
  await expect(invoke('provider:setModelContext', { id, modelId: 'a', contextWindow: 0.5 })).rejects.toThrow('positive')
  await expect(invoke('provider:setModelContext', { id, modelId: 'c', contextWindow: 5 })).rejects.toThrow(
    'never reported',
  )
})
