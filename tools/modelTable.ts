// Writes the table of known models that the engine brings along. Run it with `node tools/run.mjs modelTable` after
// updating llm-zoo and genai-prices, and look at the difference before committing it.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ModelInfo, ModelPricing, PricingWindow } from '@loomdesk/engine-shared'
import { calcPrice } from '@pydantic/genai-prices'
import { ModelProvider, where, type ModelConfig } from 'llm-zoo'
import { projectRoot, run } from './process.ts'

type Models = Record<string, ModelInfo>

/**
 * Release dates that the id does not hold, from the notes in llm-zoo and from the change logs of the makers' libraries,
 * such as @anthropic-ai/sdk.
 */
const releaseDates: Record<string, string> = {
  'claude-fable-5-1': '2026-09-02',
  'claude-fable-5': '2026-06-09',
  'claude-mythos-5-1': '2026-09-02',
  'claude-mythos-5': '2026-06-09',
  'claude-opus-5-5': '2026-09-22',
  'claude-opus-5': '2026-07-24',
  'claude-opus-4-8': '2026-05-28',
  'claude-opus-4-7': '2026-04-16',
  'claude-opus-4-6': '2026-02-05',
  'claude-opus-4-5': '2025-11-24',
  'claude-sonnet-5': '2026-06-30',
  'claude-sonnet-4-6': '2026-02-17',
  'claude-sonnet-4-5': '2025-09-29',
  'gpt-6-sol': '2026-09-22',
  'gpt-6-luna': '2026-09-22',
  'gpt-6-astra': '2026-09-04',
  'gpt-5.6-sol': '2026-07-09',
  'gpt-5.6-terra': '2026-07-09',
  'gpt-5.6-luna': '2026-07-09',
  'gpt-5.3-codex': '2026-02-24',
  'deepseek-flash': '2026-09-10',
  'deepseek-v4-flash-vision-exp': '2026-08-21',
  'deepseek-v4-pro': '2026-08-13',
  'deepseek-v4-flash': '2026-07-31',
  'glm-5.3-flash': '2026-08-26',
  'glm-5.3': '2026-08-14',
  'kimi-k2.7-code': '2026-06-12',
}

/** The families of makers whose models have a name of their own. */
const families: Partial<Record<ModelProvider, string>> = {
  [ModelProvider.GOOGLE]: 'gemini',
  [ModelProvider.XAI]: 'grok',
  [ModelProvider.MOONSHOT]: 'kimi',
  [ModelProvider.DASHSCOPE]: 'qwen',
}

/**
 * Models that came out after llm-zoo's data. Their ids and dates are from the change log of @anthropic-ai/sdk and from the
 * model lists of @ai-sdk/openai and @ai-sdk/gateway, of which only the month is known.
 */
const newerModels: Record<string, Models> = {
  anthropic: {
    ...newClaude('claude-opus-5-6', 'Claude Opus 5.6', '2026-12-21'),
    ...newClaude('claude-sonnet-5-6', 'Claude Sonnet 5.6', '2026-12-21'),
    ...newClaude('claude-fable-5-2', 'Claude Fable 5.2', '2026-11-09'),
    ...newClaude('claude-mythos-5-2', 'Claude Mythos 5.2', '2026-11-09'),
    ...newClaude('claude-haiku-5-5', 'Claude Haiku 5.5', '2026-10-07'),
    ...newClaude('claude-sonnet-5-5', 'Claude Sonnet 5.5', '2026-09-28'),
  },
  openai: {
    ...newGpt('gpt-6.3-astra', 'GPT-6.3 Astra', '2026-12'),
    ...newGpt('gpt-6.2-astra', 'GPT-6.2 Astra', '2026-11'),
    ...newGpt('gpt-6.2-sol', 'GPT-6.2 Sol', '2026-11'),
    ...newGpt('gpt-6.1-terra', 'GPT-6.1 Terra', '2026-10'),
    ...newGpt('gpt-6.1-sol', 'GPT-6.1 Sol', '2026-10'),
  },
}

const served = where((capabilities) => capabilities.supportsFunctionCalling).filter((model) => !model.retired)
/** By the service's key in the public catalogue. Its prices stand in genai-prices under a name of their own. */
const providers: Record<string, Models> = {
  anthropic: priced('anthropic', { ...newerModels.anthropic, ...modelsOf(ModelProvider.ANTHROPIC) }),
  openai: priced('openai', { ...newerModels.openai, ...modelsOf(ModelProvider.OPENAI) }),
  google: priced('google', modelsOf(ModelProvider.GOOGLE)),
  deepseek: withPeakWindows(priced('deepseek', modelsOf(ModelProvider.DEEPSEEK))),
  xai: priced('x-ai', modelsOf(ModelProvider.XAI)),
  moonshotai: priced('moonshotai', modelsOf(ModelProvider.MOONSHOT)),
  minimax: priced('minimax', modelsOf(ModelProvider.MINIMAX)),
  zai: priced('zai', modelsOf(ModelProvider.GLM)),
  alibaba: modelsOf(ModelProvider.DASHSCOPE),
  openrouter: priced('openrouter', openRouterModels()),
}

const file = join(projectRoot, 'packages/llms/src/catalog/generatedModels.ts')
writeFileSync(
  file,
  `// Written by tools/modelTable.ts. Make changes there.
import type { ModelInfo } from '@loomdesk/engine-shared'

type ProviderModels = Readonly<Record<string, Readonly<Record<string, ModelInfo>>>>

/** The models that the engine knows without asking anyone. */
export const GENERATED_PROVIDER_MODELS: { readonly providers: ProviderModels } = ${JSON.stringify({ providers })}
`,
)
process.exitCode = await run('oxfmt', [file])

function modelsOf(provider: ModelProvider): Models {
  const models = served.filter((model) => model.provider === provider && !model.openRouterOnly)
  return byId(models, (model) => model.shortName)
}

/** The models of OpenRouter that have no successor: people who want another one enter its id. */
function openRouterModels(): Models {
  return byId(
    served.filter((model) => !model.deprecated),
    (model) => model.openrouterFullName,
  )
}

/** llm-zoo lists a model once for each way to call it: thinking or not, faster for more money. */
function byId(models: readonly ModelConfig[], idOf: (model: ModelConfig) => string | undefined): Models {
  const result: Models = {}
  for (const model of models) {
    const id = idOf(model)
    if (!id || model.serviceTier || model.capabilities.reasoningMode) continue
    if (!result[id] || model.capabilities.supportsReasoning) result[id] = toModelInfo(id, model)
  }
  return result
}

function toModelInfo(id: string, model: ModelConfig): ModelInfo {
  const { capabilities, fullName, inputPrice: input, outputPrice: output } = model
  const isCached = capabilities.supportsPromptCaching || capabilities.supportsAutoPromptCaching
  const cacheRead = isCached ? round(input * capabilities.cacheDiscountFactor) : undefined
  return {
    id,
    name: nameOf(model),
    contextWindow: model.contextWindow,
    // Sent as a limit, the whole window would leave no room for the prompt.
    maxTokens: model.maxOutputTokens < model.contextWindow ? model.maxOutputTokens : undefined,
    capabilities: [
      capabilities.supportsVision && 'images',
      capabilities.supportsNativePdf && 'files',
      'tools',
      capabilities.supportsReasoning && 'reasoning',
      isCached && 'prompt-cache',
    ].filter((capability) => capability !== false),
    // Models of a plan have no price.
    pricing: input || output ? { input, output, cacheRead } : undefined,
    status: model.deprecated ? 'deprecated' : undefined,
    releaseDate: releaseDates[fullName] ?? dateIn(fullName),
    family: familyOf(model),
  }
}

/** The name of a model without notes such as "(Thinking)", and with Claude's first name everywhere. */
function nameOf({ provider, label }: ModelConfig): string {
  const name = label.replace(/ \(.*\)$/, '')
  return provider === ModelProvider.ANTHROPIC && !name.startsWith('Claude') ? `Claude ${name}` : name
}

function familyOf({ provider, shortName }: ModelConfig): string {
  if (provider === ModelProvider.ANTHROPIC) return claudeLine(shortName)
  if (provider === ModelProvider.OPENAI) return shortName.startsWith('gpt') ? 'gpt' : 'o'
  return families[provider] ?? provider
}

/** The line of a Claude model, as "claude-opus". */
function claudeLine(id: string): string {
  return id.split('-', 2).join('-')
}

/** Dated ids end in the day of their release. */
function dateIn(id: string): string | undefined {
  const [, year, month, day] = /-(\d{4})-?(\d\d)-?(\d\d)$/.exec(id) ?? []
  return year && `${year}-${month}-${day}`
}

/** Gives the models the prices of today, and the windows that are missing. */
function priced(service: string, models: Models): Models {
  return mapModels(models, (model) => {
    const usage = { input_tokens: 1, output_tokens: 1 }
    const found = calcPrice(usage, model.id, { providerId: service, timestamp: new Date() })
    if (found?.provider.id !== service) return model
    const [input, output, cacheRead, cacheWrite] = ['input', 'output', 'cache_read', 'cache_write'].map((kind) => {
      const price = found.model_price[`${kind}_mtok`]
      // Some prices rise with the length of the prompt.
      return typeof price === 'object' ? price.base : price
    })
    const contextWindow = model.contextWindow ?? found.model.context_window
    return { ...model, contextWindow, pricing: { input, output, cacheRead, cacheWrite } }
  })
}

/** DeepSeek's own Flash models cost twice as much in the office hours of Beijing. */
function withPeakWindows(models: Models): Models {
  return mapModels(models, (model) =>
    /^deepseek-.*flash/.test(model.id) && model.pricing
      ? { ...model, pricingWindows: peakWindows(model.pricing) }
      : model,
  )
}

function peakWindows({ input = 0, output = 0, cacheRead = 0 }: ModelPricing): PricingWindow[] {
  const pricing = { input: round(input * 2), output: round(output * 2), cacheRead: round(cacheRead * 2) }
  const peak = { days: [1, 2, 3, 4, 5], pricing }
  return [
    { ...peak, startUtc: '01:00', endUtc: '04:00' },
    { ...peak, startUtc: '06:00', endUtc: '10:00' },
  ]
}

function mapModels(models: Models, change: (model: ModelInfo) => ModelInfo): Models {
  return Object.fromEntries(Object.entries(models).map(([id, model]) => [id, change(model)]))
}

/** With the output limit that @ai-sdk/anthropic gives all Claude models since 5. */
function newClaude(id: string, name: string, releaseDate: string): Models {
  const capabilities = ['images', 'files', 'tools', 'reasoning', 'prompt-cache']
  return { [id]: { id, name, maxTokens: 128000, capabilities, releaseDate, family: claudeLine(id) } }
}

function newGpt(id: string, name: string, releaseDate: string): Models {
  const capabilities = ['images', 'tools', 'reasoning', 'prompt-cache']
  return { [id]: { id, name, capabilities, releaseDate, family: 'gpt' } }
}

/** Removes the rounding errors of a product: 0.30000000000000004 becomes 0.3. */
function round(price: number): number {
  return Number(price.toPrecision(6))
}
