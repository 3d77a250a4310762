import {
  type AgentMessage,
  estimateTokens,
  isRecord,
  resolveMediaBudget,
  type UsageReport,
} from '@loomdesk/engine-shared'
import type { GatewayModelDefinition, GatewayRequest } from '../request/index.ts'
import { safeStringify } from './safeStringify.ts'

/** Room for the answer, without which a request is not worth sending. */
const GATEWAY_OUTPUT_RESERVE_TOKENS = 1_024

/** About what the providers charge for the largest picture that they do not shrink. */
const IMAGE_TOKENS = 1_600

interface MessageSize {
  /** Of its JSON text. */
  characters: number
  images: number
}

/** A message never changes, and a long conversation is asked about again with each request. */
const knownSizes = new WeakMap<AgentMessage, MessageSize>()

/** How many tokens a request will have, from its length. An image counts the same whatever its size. */
export function estimateRequestInputTokens({
  systemPrompt,
  messages,
  tools,
}: Pick<GatewayRequest, 'systemPrompt' | 'messages' | 'tools'>): number {
  const commas = Math.max(0, messages.length - 1)
  let characters = toText({ systemPrompt, messages: [], tools }).length + commas
  let images = 0
  for (const message of messages) {
    const size = measureMessage(message)
    characters += size.characters
    images += size.images
  }
  return estimateTokens(characters) + Math.min(images, resolveMediaBudget().maxImages) * IMAGE_TOKENS
}

export interface RequestSize {
  /** All tokens of the prompt. */
  inputTokens: number
  /** How many of them are only estimated. Code has up to half as many again as its length suggests. */
  uncertainTokens: number
}

/** How large a request is: what the last answer reported, and an estimate of what has come since. */
export function measureRequest(
  request: Pick<GatewayRequest, 'systemPrompt' | 'messages' | 'tools'>,
  contextWindow = Infinity,
): RequestSize {
  const { messages } = request
  const estimated = estimateRequestInputTokens(request)
  const last = messages.findLastIndex(({ metrics }) => metrics?.inputTokens)
  const answer = messages[last]
  // A younger message before it is a summary: the answer was given to a longer conversation.
  if (answer?.metrics && messages.slice(0, last).every(({ createdAt }) => createdAt <= answer.createdAt)) {
    const uncertainTokens = estimateRequestInputTokens({ messages: messages.slice(last + 1) })
    // Some providers leave out what they had in their cache.
    const inputTokens = Math.max(readContextTokens(answer.metrics) + uncertainTokens, Math.ceil(estimated / 2))
    // Old file contents and pictures may have been left out since, so only the provider knows that there is no room.
    if (inputTokens + GATEWAY_OUTPUT_RESERVE_TOKENS < contextWindow) return { inputTokens, uncertainTokens }
  }
  return { inputTokens: estimated, uncertainTokens: estimated }
}

function readContextTokens(usage: UsageReport): number {
  const { inputTokens = 0, outputTokens = 0, cacheReadTokens = 0, cacheWriteTokens = 0 } = usage
  // Most providers count cached tokens as part of the input. One that does not reports less input than cache.
  return (
    outputTokens + (inputTokens >= cacheReadTokens ? inputTokens : inputTokens + cacheReadTokens + cacheWriteTokens)
  )
}

interface OutputLimitInput {
  requestedMaxTokens?: number
  model: Pick<GatewayModelDefinition, 'maxOutputTokens' | 'contextWindow'>
  estimatedInputTokens: number
  /** See `RequestSize`. */
  uncertainTokens?: number
  reserveTokens?: number
  onOverflow?: (overflow: ContextOverflow) => void
}

interface ContextOverflow {
  contextWindow: number
  estimatedInputTokens: number
  reserveTokens: number
}

/**
 * The output limit to send, if any: what was asked for, within what the model can write and what its window has left.
 * The room that is left is no limit by itself, since many endpoints refuse one above their own.
 */
export function resolveGatewayRequestMaxTokens(input: OutputLimitInput): number | undefined {
  const { estimatedInputTokens, uncertainTokens = 0, model, onOverflow } = input
  const { reserveTokens = GATEWAY_OUTPUT_RESERVE_TOKENS } = input
  const limits = [input.requestedMaxTokens, model.maxOutputTokens].filter(isPositive)
  if (isPositive(model.contextWindow)) {
    const { contextWindow } = model
    const room = contextWindow - estimatedInputTokens - reserveTokens
    if (room <= 0) {
      onOverflow?.({ contextWindow, estimatedInputTokens, reserveTokens })
      throw new Error(
        `Gateway request exceeds model context window: estimated ${estimatedInputTokens} tokens, reserve ${reserveTokens}, context ${contextWindow}.`,
      )
    }
    // Providers refuse a request whose prompt and output limit together are more than the window.
    if (limits.length > 0) limits.push(Math.max(room / 4, room - uncertainTokens / 2))
  }
  return limits.length > 0 ? Math.max(1, Math.floor(Math.min(...limits))) : undefined
}

function isPositive(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0
}

function measureMessage(message: AgentMessage): MessageSize {
  const known = knownSizes.get(message)
  if (known) return known
  // Ids, times and costs stay here, and in a long conversation they add up.
  const { role, content } = message
  let images = 0
  const text = toText({ role, content: withoutImages(content, () => (images += 1)) })
  const size = { characters: text.length, images }
  knownSizes.set(message, size)
  return size
}

function toText(value: unknown): string {
  try {
    return JSON.stringify(value)
  } catch {
    return safeStringify(value)
  }
}

/** Leaves out the data of every image, wherever a message or a tool's answer holds one. */
function withoutImages(value: unknown, onImage: () => void, ancestors: readonly object[] = []): unknown {
  if (typeof value !== 'object' || value === null || ancestors.includes(value)) return value
  // Bytes are never sent, but as JSON they would be longer than everything else.
  if (ArrayBuffer.isView(value)) return undefined
  if (isRecord(value) && value.type === 'image' && typeof (value.image ?? value.data) === 'string') {
    onImage()
    return { type: 'image' }
  }
  const inside = [...ancestors, value]
  if (Array.isArray(value)) {
    const items = value.map((item) => withoutImages(item, onImage, inside))
    return items.some((item, index) => item !== value[index]) ? items : value
  }
  const members = Object.entries(value)
  const kept = members.map(([name, member]) => [name, withoutImages(member, onImage, inside)] as const)
  return kept.some(([, member], index) => member !== members[index]?.[1]) ? Object.fromEntries(kept) : value
}
