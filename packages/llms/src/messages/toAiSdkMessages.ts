import {
  createMediaBudgetState,
  IMAGE_OMITTED_PLACEHOLDER,
  isRecord,
  mapNewestFirst,
  sanitizeDeepStrings,
  toAiSdkToolResultOutput,
  validateAndReserveImageMedia,
  type AgentMessage,
  type AgentMessagePart,
  type ImagePart,
  type MediaBudgetState,
} from '@loomdesk/engine-shared'
import type { ModelMessage } from 'ai'
import { normalizeProviderId } from '../gateway/providerId.ts'
import type { GatewayRequest } from '../request/index.ts'
import { assignCallIds } from './callIds.ts'
import { toReasoningProviderOptions } from './reasoningMetadata.ts'
import { toWireToolName } from './wireToolName.ts'

type UserPart = Exclude<Extract<ModelMessage, { role: 'user' }>['content'], string>[number]
type ToolPart = Extract<ModelMessage, { role: 'tool' }>['content'][number]
type ToolOutput = ReturnType<typeof toAiSdkToolResultOutput>
type AssistantPart = Exclude<Extract<ModelMessage, { role: 'assistant' }>['content'], string>[number]

/** Which earlier thoughts a model sees: all, or only those that carry what one kind of adapter asks for. */
export type ReasoningHistory = 'all' | 'anthropic' | 'bedrock' | 'openai' | 'openaiCompatible'

/** Models that want to see all thoughts refuse an answer without any, such as another model's, unless it says so. */
const NO_THOUGHTS = { openaiCompatible: { reasoning_content: '' } }

/** What the messages of one request share. */
interface Conversion {
  reasoningHistory: ReasoningHistory
  media: MediaBudgetState
  callIds: ReturnType<typeof assignCallIds>
  /** Whether another model wrote a message. */
  isForeign: (message: AgentMessage) => boolean
}

/**
 * Writes a conversation for the language model interface, the system prompt first. All images together stay within one
 * limit, the newest before the others.
 */
export function toAiSdkMessages(
  request: Pick<GatewayRequest, 'messages' | 'systemPrompt' | 'providerId' | 'modelId'>,
  reasoningHistory: ReasoningHistory,
): ModelMessage[] {
  const { messages, systemPrompt, providerId, modelId } = request
  const isForeign = ({ modelInfo }: AgentMessage) =>
    modelInfo !== undefined &&
    (modelInfo.id !== modelId ||
      (modelInfo.provider !== providerId && normalizeProviderId(modelInfo.provider) !== providerId))
  const callIds = assignCallIds(messages, isForeign)
  const conversion = { reasoningHistory, media: createMediaBudgetState(), callIds, isForeign }
  const conversation = mapNewestFirst(messages, (message) => toAiSdkMessage(message, conversion))
  const system: ModelMessage[] = systemPrompt ? [{ role: 'system', content: systemPrompt.toWellFormed() }] : []
  return [...system, ...conversation.filter((message) => message !== undefined)]
}

/** Answers nothing for a message of which nothing is left. */
function toAiSdkMessage(message: AgentMessage, conversion: Conversion): ModelMessage | undefined {
  const { reasoningHistory, media } = conversion
  if (message.role === 'tool') return { role: 'tool', content: toToolResults(message.content, conversion) }
  if (message.role === 'user') {
    const content = mapNewestFirst(message.content, (part) => toUserPart(part, media)).filter(isPresent)
    return content.length > 0 ? { role: 'user', content } : undefined
  }
  const isForeign = conversion.isForeign(message)
  const parts = message.content.map((part) => toAssistantPart(part, isForeign, conversion)).filter(isPresent)
  const content = withoutLooseThoughts(parts, reasoningHistory)
  if (content.length === 0) return undefined
  const lacksThoughts = !content.some((part) => part.type === 'reasoning' && part.text !== '')
  const needsThoughts = reasoningHistory === 'all' && lacksThoughts
  return { role: 'assistant', content, ...(needsThoughts && { providerOptions: NO_THOUGHTS }) }
}

/** An answer that was stopped may end with a thought. APIs refuse one to which nothing was said or done. */
function withoutLooseThoughts(parts: AssistantPart[], reasoningHistory: ReasoningHistory): AssistantPart[] {
  const end = parts.findLastIndex(({ type }) => type !== 'reasoning') + 1
  const isOrdered = reasoningHistory === 'anthropic' || reasoningHistory === 'openai'
  return isOrdered || end === 0 ? parts.slice(0, end) : parts
}

function toToolResults(parts: readonly AgentMessagePart[], { media, callIds }: Conversion): ToolPart[] {
  const results = parts.filter((part) => part.type === 'tool-result')
  return mapNewestFirst(results, (part) => ({
    type: 'tool-result',
    toolCallId: callIds.get(part) ?? part.toolCallId,
    toolName: toWireToolName(part.toolName),
    output: joinTexts(toAiSdkToolResultOutput(part.output, part.isError, media)),
  }))
}

/** Adapters for compatible endpoints write parts as JSON, which a model reads worse than the text. */
function joinTexts(output: ToolOutput): ToolOutput {
  if (output.type !== 'content') return output
  const texts = output.value.flatMap((part) => (part.type === 'text' ? [part.text] : []))
  return texts.length === output.value.length ? { type: 'text', value: texts.join('\n') } : output
}

function toUserPart(part: AgentMessagePart, media: MediaBudgetState): UserPart | undefined {
  switch (part.type) {
    case 'text':
      return visibleTextPart(part.text)
    case 'file':
      return textPart(`<file_content path="${part.path}">\n${part.content}\n</file_content>`)
    case 'image':
      return toImagePart(part, media)
    case 'reasoning':
    case 'tool-call':
    case 'tool-result':
    default:
      return undefined
  }
}

function toImagePart({ image, mediaType = 'image/png' }: ImagePart, media: MediaBudgetState): UserPart {
  if (typeof image !== 'string') return textPart(IMAGE_OMITTED_PLACEHOLDER)
  const validated = validateAndReserveImageMedia(mediaType, image, {}, media)
  if (!validated.ok) return textPart(IMAGE_OMITTED_PLACEHOLDER)
  return { type: 'image', image: validated.base64, mediaType: validated.mediaType }
}

function toAssistantPart(
  part: AgentMessagePart,
  isForeign: boolean,
  { reasoningHistory, callIds }: Conversion,
): AssistantPart | undefined {
  switch (part.type) {
    case 'text':
      return visibleTextPart(part.text)
    case 'reasoning': {
      // Signed and encrypted thoughts are only for the model that had them. Others may refuse the request for them.
      const providerOptions = isForeign ? {} : toReasoningProviderOptions(part.metadata)
      const isIncluded = reasoningHistory === 'all' || providerOptions[reasoningHistory] !== undefined
      return isIncluded ? { type: 'reasoning', text: part.text.toWellFormed(), providerOptions } : undefined
    }
    case 'tool-call': {
      const thoughtSignature = part.metadata?.thoughtSignature ?? part.metadata?.signature
      return {
        type: 'tool-call',
        toolCallId: callIds.get(part) ?? part.toolCallId,
        toolName: toWireToolName(part.toolName),
        // Some APIs refuse the whole conversation for arguments that are no object.
        input: isRecord(part.input) ? sanitizeDeepStrings(part.input) : {},
        providerOptions: thoughtSignature && !isForeign ? { google: { thoughtSignature } } : undefined,
      }
    }
    case 'file':
    case 'image':
    case 'tool-result':
    default:
      return undefined
  }
}

/** Anthropic refuses a conversation in which a text is blank. */
function visibleTextPart(text: string): { type: 'text'; text: string } | undefined {
  return text.trim() === '' ? undefined : textPart(text)
}

function textPart(text: string): { type: 'text'; text: string } {
  return { type: 'text', text: text.toWellFormed() }
}

function isPresent<T>(value: T | undefined): value is T {
  return value !== undefined
}
