import {
  addMissingBrackets,
  isRecord,
  normalizeToolInputSchema,
  parseJson,
  parseJsonStream,
  sanitizeDeepStrings,
  type ToolCallMetadata,
} from '@loomdesk/engine-shared'
import {
  type InvalidToolInputError,
  jsonSchema,
  NoSuchToolError,
  type ProviderMetadata,
  type ToolCallRepairFunction,
  type ToolSet,
} from 'ai'
import { toWireToolName } from '../messages/index.ts'
import type { GatewayRequest } from '../request/index.ts'

type RepairInput = Pick<Parameters<ToolCallRepairFunction<ToolSet>>[0], 'toolCall'> & {
  error: NoSuchToolError | InvalidToolInputError
}
type ToolCall = RepairInput['toolCall']

/** The tools of a request under names that providers accept. */
export function toAiSdkTools({ tools }: Pick<GatewayRequest, 'tools'>): ToolSet | undefined {
  if (!tools?.length) return undefined
  return Object.fromEntries(
    tools.map(({ name, description, inputSchema }) => [
      toWireToolName(name),
      {
        description: description.toWellFormed(),
        // Strict providers take every optional field for required. The engine checks the arguments itself.
        strict: false,
        inputSchema: jsonSchema(normalizeAiSdkToolInputSchema(inputSchema)),
      },
    ]),
  )
}

/**
 * Mends the arguments of a call that are not quite JSON. Answers null when there is nothing to mend, or when they were
 * cut off: some servers report such an answer as whole, and half a command must never run.
 */
export async function repairMalformedToolCall({ toolCall, error }: RepairInput): Promise<ToolCall | null> {
  if (NoSuchToolError.isInstance(error) || typeof toolCall.input !== 'string' || isJson(toolCall.input)) return null
  const whole = addMissingBrackets(toolCall.input)
  if (whole === undefined) return null
  const input = parseJsonStream(whole)
  return typeof input === 'string' ? null : { ...toolCall, input: JSON.stringify(input) }
}

/** What a provider wants to see again with a call. Compatible endpoints sign in a bucket of their own. */
export function buildToolCallMetadata(part: { providerMetadata?: ProviderMetadata }): ToolCallMetadata | undefined {
  const signed = Object.values(part.providerMetadata ?? {}).find(({ thoughtSignature }) => thoughtSignature)
  return extractGoogleThoughtMetadata(part) ?? extractGoogleThoughtMetadata(signed)
}

/** What a call was refused for before it reached the agent, so that the model can read it. */
export function buildRecoverableToolErrorMetadata({
  part,
  toolName,
  errorMessage,
}: {
  part: { providerMetadata?: ProviderMetadata }
  toolName: string
  errorMessage: string
}): ToolCallMetadata {
  return {
    ...buildToolCallMetadata(part),
    inputParseError: `Tool call ${toolName} was rejected before execution: ${errorMessage}`,
    aiSdkToolError: errorMessage,
  }
}

/** The signature without which Google's models do not take back what they said. */
function extractGoogleThoughtMetadata(
  part: unknown,
): { thoughtSignature?: string; thought_signature?: string } | undefined {
  if (!isRecord(part)) return undefined
  const buckets = isRecord(part.providerMetadata) ? part.providerMetadata : {}
  const google = isRecord(buckets.google) ? buckets.google : {}
  const vertex = isRecord(buckets.vertex) ? buckets.vertex : {}
  const thoughtSignature = firstText(part.thoughtSignature, google.thoughtSignature, vertex.thoughtSignature)
  const snakeCase = firstText(part.thought_signature, google.thought_signature)
  if (thoughtSignature === undefined && snakeCase === undefined) return undefined
  return {
    ...(thoughtSignature !== undefined && { thoughtSignature }),
    ...(snakeCase !== undefined && { thought_signature: snakeCase }),
  }
}

function normalizeAiSdkToolInputSchema(schema: Record<string, unknown>): Record<string, unknown> {
  return normalizeToolInputSchema(sanitizeDeepStrings(schema) as Record<string, unknown>)
}

function firstText(...values: unknown[]): string | undefined {
  return values.find((value) => typeof value === 'string')
}

function isJson(text: string): boolean {
  return text.trim() === '' || parseJson(text) !== undefined
}
