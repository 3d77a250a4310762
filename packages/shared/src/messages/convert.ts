/*
 * Translates conversations between the agent loop's form, where each tool result is a message of
 * its own, and the provider form, where results are blocks in "user" messages. Loading splits a
 * stored message into one or more agent messages; storing maps them one to one and keeps ids,
 * times and metrics. A model request uses the same block conversion but drops those fields and
 * joins neighbouring results. Blocks and parts that cannot be converted are left out, so a message
 * may end up empty: loading then puts in a placeholder, while the request form leaves it empty.
 */
import { safeJsonStringify, withoutUndefined } from '../json/index.ts'
import type { AgentMessage, AgentMessagePart, ToolResultPart, UsageReport } from './agentMessage.ts'
import type { ContentBlock, ProviderMessage, ProviderMetrics, ToolResultBlock } from './providerMessage.ts'

/** Stands in for a message without content, which the model APIs refuse. */
export const EMPTY_CONTENT_TEXT = '(no content)'

/**
 * The result can be longer than the input. `flatMap` also hands the index to its callback, so an
 * optional second parameter of `messageToAgentMessages` would receive it.
 */
export function messagesToAgentMessages(messages: readonly ProviderMessage[]): AgentMessage[] {
  return messages.flatMap(messageToAgentMessages)
}

/**
 * Splits a stored message at its tool results, which are messages of their own in the agent loop. Loading the same
 * message again gives the same ids.
 */
export function messageToAgentMessages(message: ProviderMessage): AgentMessage[] {
  const { role, metadata, modelInfo } = message
  // Ids are the same on each load only if the message has one; otherwise a new random id is made
  // each time.
  const baseId = message.id ?? createMessageId()
  const shared = { createdAt: message.ts ?? Date.now(), metadata }
  // Only the parts around the tool results get the model and its metrics. Tool messages take just
  // the time and the metadata, and the metadata object is the same one in all the messages split
  // off.
  const written = { ...shared, role, modelInfo, metrics: message.metrics && toUsageReport(message.metrics) }
  const blocks = blocksOf(message)

  const result: AgentMessage[] = []
  let segment: AgentMessagePart[] = []
  let segmentCount = 0
  // Does nothing for an empty segment, so two neighbouring results have no empty message between
  // them and the count rises only for messages that were really added.
  const closeSegment = () => {
    if (segment.length === 0) return
    result.push({ id: segmentCount === 0 ? baseId : `${baseId}_part_${segmentCount}`, ...written, content: segment })
    segment = []
    segmentCount += 1
  }
  for (const block of blocks) {
    if (block.type === 'tool_result') {
      // What was gathered so far must go out before the result, or the order of the blocks would
      // be lost.
      closeSegment()
      // A message with one block is most likely a tool message that was stored by itself, so it
      // gets its own id back. For M with a text and a result for call A, the ids are M and
      // M_tool_A.
      const id = blocks.length === 1 ? baseId : `${baseId}_tool_${block.tool_use_id}`
      result.push({ id, ...shared, role: 'tool', content: [toolResultContentToAgentPart(block)] })
    } else {
      const part = contentBlockToAgentPart(block)
      if (part) segment.push(part)
    }
  }
  closeSegment()

  // Nothing is left when the content was empty or held only unknown blocks. The placeholder keeps
  // the message's id and place.
  if (result.length > 0) return result
  return [{ id: baseId, ...written, content: [{ type: 'text', text: EMPTY_CONTENT_TEXT }] }]
}

/** The stored form, one message for one. */
export function agentMessagesToMessagesWithMetadata(messages: readonly AgentMessage[]): ProviderMessage[] {
  return messages.map(agentMessageToMessageWithMetadata)
}

export function agentMessageToMessageWithMetadata(message: AgentMessage): ProviderMessage {
  return {
    id: message.id,
    ...agentMessageToMessage(message),
    ts: message.createdAt,
    metadata: message.metadata,
    modelInfo: message.modelInfo,
    metrics: message.metrics && toProviderMetrics(message.metrics),
  }
}

/** The form of a model request: without ids and times, and with neighbouring tool results in one message. */
export function agentMessagesToMessages(messages: readonly AgentMessage[]): ProviderMessage[] {
  // `openResults` is the content list of the last message in `result`, while that holds nothing
  // but tool results. Adding to it therefore extends a message already in the result; the agent
  // messages stay as they are, since each conversion builds a new list.
  const result: ProviderMessage[] = []
  let openResults: ContentBlock[] | undefined
  for (const agentMessage of messages) {
    const message = agentMessageToMessage(agentMessage)
    // The length must be checked, because `every` is true for an empty list and a message without
    // blocks would pass as tool results.
    const holdsResults = message.content.length > 0 && message.content.every((block) => block.type === 'tool_result')
    if (holdsResults && openResults) {
      openResults.push(...message.content)
    } else {
      result.push(message)
      openResults = holdsResults ? message.content : undefined
    }
  }
  return result
}

/** Answers nothing for a block that the agent loop does not know. */
function contentBlockToAgentPart(block: ContentBlock): AgentMessagePart | undefined {
  switch (block.type) {
    case 'text':
      return { type: 'text', text: block.text }
    case 'thinking': {
      const { signature, details } = block
      // An empty signature counts as none. Without signature and details the part gets no metadata
      // at all.
      const metadata = signature ? { signature, details } : details === undefined ? undefined : { details }
      return { type: 'reasoning', text: block.thinking, metadata }
    }
    case 'redacted_thinking':
      return { type: 'reasoning', text: '', redacted: true, metadata: { data: block.data } }
    case 'image':
      return { type: 'image', image: block.data, mediaType: block.mediaType }
    case 'file':
      return { type: 'file', path: block.path, content: block.content }
    case 'tool_use': {
      const { signature, provider_call_id: providerCallId } = block
      // Leaves `metadata` undefined for a call that has neither value, instead of an empty object.
      const known = withoutUndefined({ signature: signature || undefined, providerCallId })
      const metadata = Object.keys(known).length > 0 ? known : undefined
      return { type: 'tool-call', toolCallId: block.id, toolName: block.name, input: block.input, metadata }
    }
    case 'tool_result':
      return toolResultContentToAgentPart(block)
    default:
      return undefined
  }
}

function toolResultContentToAgentPart(block: ToolResultBlock): ToolResultPart {
  return {
    type: 'tool-result',
    toolCallId: block.tool_use_id,
    toolName: block.name ?? '',
    output: block.content ?? null,
    isError: block.is_error,
  }
}

/** Answers nothing for a picture that is not base64 text. */
function agentPartToContentBlock(part: AgentMessagePart): ContentBlock | undefined {
  switch (part.type) {
    case 'text':
      return { type: 'text', text: part.text }
    case 'reasoning': {
      const { metadata } = part
      if (part.redacted) return { type: 'redacted_thinking', data: metadata?.data ?? '' }
      // Either name of the signature is accepted, but only `signature` is written. After loading,
      // a former `thoughtSignature` is thus found under `signature`.
      const signature = metadata?.signature ?? metadata?.thoughtSignature
      return { type: 'thinking', thinking: part.text, signature, details: metadata?.details }
    }
    case 'image':
      if (typeof part.image !== 'string') return undefined
      return { type: 'image', data: part.image, mediaType: part.mediaType ?? 'image/png' }
    case 'file':
      return { type: 'file', path: part.path, content: part.content }
    case 'tool-call': {
      // Here `thoughtSignature` wins if both are present, the other way round than for reasoning.
      const { thoughtSignature, signature, providerCallId } = part.metadata ?? {}
      return {
        type: 'tool_use',
        id: part.toolCallId,
        name: part.toolName,
        input: part.input ?? {},
        signature: thoughtSignature ?? signature,
        ...(providerCallId && { provider_call_id: providerCallId }),
      }
    }
    case 'tool-result': {
      const { output } = part
      // Blocks hold only text or a list, so other values become JSON text: { lines: 3 } turns into
      // '{"lines":3}' and a missing output into 'null'. Loading does not parse them back.
      const content = typeof output === 'string' || Array.isArray(output) ? output : safeJsonStringify(output ?? null)
      return { type: 'tool_result', tool_use_id: part.toolCallId, name: part.toolName, content, is_error: part.isError }
    }
    default:
      return undefined
  }
}

/** Copies the messages, their parts and their maps, so that a change to one of these stays in the copy. */
export function cloneMessages(messages: readonly AgentMessage[]): AgentMessage[] {
  // Goes one level deep. Objects inside a part, such as the input of a call or the metadata of
  // reasoning, are still shared with the original.
  return messages.map((message) => ({
    ...message,
    content: message.content.map((part) => ({ ...part })),
    metadata: message.metadata && { ...message.metadata },
    modelInfo: message.modelInfo && { ...message.modelInfo },
    metrics: message.metrics && { ...message.metrics },
  }))
}

/** What a tool answered, as text. A failure answers nothing, since it completes no run. */
export function textFromToolMessage(message: AgentMessage | undefined): string {
  // An empty answer has several meanings: no message, no result in it, a failure, or a tool that
  // returned an empty text.
  const result = message?.content.find((part) => part.type === 'tool-result')
  if (!result || result.isError) return ''
  return typeof result.output === 'string' ? result.output : safeJsonStringify(result.output)
}

export function createMessageId(): string {
  return `msg_${crypto.randomUUID()}`
}

/**
 * Turns "tool" into "user", the role in which providers expect results. Parts without a block are
 * filtered out, so the content can be empty.
 */
function agentMessageToMessage(message: AgentMessage): { role: 'user' | 'assistant'; content: ContentBlock[] } {
  return {
    role: message.role === 'assistant' ? 'assistant' : 'user',
    content: message.content.map(agentPartToContentBlock).filter((block) => block !== undefined),
  }
}

/**
 * A list is returned as it is, not copied, so callers must not change it.
 */
function blocksOf({ content }: ProviderMessage): ContentBlock[] {
  if (typeof content !== 'string') return content
  return content === '' ? [] : [{ type: 'text', text: content }]
}

function toUsageReport({ cost, ...tokens }: ProviderMetrics): UsageReport {
  return { ...tokens, totalCost: cost }
}

/**
 * Picks the fields by name, so a new field of `UsageReport` is not stored until it is added here.
 * `reasoningTokenCount` has no counterpart and does not come back on loading.
 */
function toProviderMetrics(usage: UsageReport): ProviderMetrics {
  const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost } = usage
  return { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, cost: totalCost }
}
