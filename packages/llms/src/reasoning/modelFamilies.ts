import type { ProviderCallContext } from '../request/index.ts'

/** What tells a model's make: its id, or the family that its provider names. */
export interface ModelIdentity {
  modelId?: string
  family?: string
}

type ClaudeLine = 'opus' | 'sonnet' | 'haiku'

interface ClaudeVersion {
  major: number
  minor: number
}

export function resolveModelFamily({ model }: ProviderCallContext): string | undefined {
  return model.metadata?.family
}

/** Claude models, under whatever name a provider serves them. */
export function isAnthropicCompatibleModel({ modelId = '', family = '' }: ModelIdentity): boolean {
  return /claude|anthropic/i.test(`${modelId} ${family}`)
}

export function isQwenModel({ modelId = '', family = '' }: ModelIdentity): boolean {
  return isQwenLineageValue(modelId) || isQwenLineageValue(family)
}

/** QwQ and QvQ are Qwen's first reasoning models. */
export function isQwenLineageValue(value: string): boolean {
  return /qwen|\bq[wv]q\b/i.test(value)
}

export function isGlmModel({ modelId = '', family = '' }: ModelIdentity): boolean {
  return /\bglm\b/i.test(`${modelId} ${family}`)
}

export function isMiniMaxModel({ modelId = '', family = '' }: ModelIdentity): boolean {
  return /minimax/i.test(`${modelId} ${family}`)
}

function resolveClaudeLine(modelId = '', family = ''): ClaudeLine | undefined {
  const names = `${modelId} ${family}`.toLowerCase()
  return (['opus', 'sonnet', 'haiku'] as const).find((line) => names.includes(line))
}

/** Reads both orders of names: "claude-3-7-sonnet-20250219" is 3.7 and "claude-sonnet-4-5" is 4.5. */
export function resolveClaudeVersion(modelId = ''): ClaudeVersion | undefined {
  const id = modelId.toLowerCase()
  const [, majorFirst, minorFirst] = /claude-(\d+)[.-](\d{1,2})-(?:opus|sonnet|haiku)/.exec(id) ?? []
  if (majorFirst && minorFirst) return { major: Number(majorFirst), minor: Number(minorFirst) }

  const [, tail = ''] = /claude-(?:opus|sonnet|haiku)-(.*)/.exec(id) ?? []
  const [major, minor] = tail.match(/\d+/g) ?? []
  // A longer number is the day of the release.
  if (!major || !minor || minor.length > 2) return undefined
  return { major: Number(major), minor: Number(minor) }
}

/** Whether a Claude model decides by itself how much it thinks, and takes no budget of tokens. */
export function supportsAnthropicAdaptiveThinkingPolicy({ modelId, family }: ModelIdentity): boolean {
  // From Claude 5 on all lines do, new ones included, and "claude-sonnet-5" has no second number.
  if (resolveClaudeGeneration(modelId) >= 5) return true
  const line = resolveClaudeLine(modelId, family)
  const version = resolveClaudeVersion(modelId)
  return version?.major === 4 && version.minor >= 6 && (line === 'opus' || line === 'sonnet')
}

/**
 * Whether a Claude model ties what it thought to everything before it, and refuses a conversation that was shortened
 * since.
 */
export function bindsThinkingToConversation(modelId = ''): boolean {
  const [, major, minor] = /claude-[a-z]+-(\d{1,2})[.-](\d{1,2})(?!\d)/i.exec(modelId) ?? []
  return Number(major) > 5 || (Number(major) === 5 && Number(minor) > 0)
}

export function resolveClaudeGeneration(modelId = ''): number {
  return Number(/claude-(?:[a-z]+-)?(\d{1,2})(?!\d)/i.exec(modelId)?.[1] ?? 0)
}
