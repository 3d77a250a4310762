import { safeJsonStringify } from '../json/index.ts'

/** A tool call as it was gathered from the pieces of an answer. */
export interface ToolCallAssembly {
  toolCallId: string
  toolName?: string
  /** The argument text so far, possibly empty. */
  inputText: string
  /** The arguments, when the model delivered them already parsed. */
  inputValue?: unknown
}

export interface ParsedToolInput {
  input: unknown
  /** Records what the model wrote, for a call whose arguments turn out to be of no use. */
  invalidInput: InvalidToolInput
  /** Tells the model why its call was not run. */
  parseError?: string
  reason?: 'invalid_arguments'
}

export interface InvalidToolInput {
  rawArguments?: string
  parseError?: string
}

export type ParsedToolArguments = { ok: true; value: unknown } | { ok: false; error: string }

export function parseToolInput(assembly: ToolCallAssembly): ParsedToolInput {
  const { inputText, inputValue } = assembly
  if (inputValue !== undefined) {
    return { input: inputValue, invalidInput: { rawArguments: safeJsonStringify(inputValue) } }
  }
  if (inputText.trim() === '') return { input: {}, invalidInput: {} }

  const parsed = parseToolArguments(inputText)
  if (parsed.ok) return { input: parsed.value, invalidInput: { rawArguments: inputText } }
  return {
    input: {},
    invalidInput: { rawArguments: inputText, parseError: parsed.error },
    parseError: `Tool call ${assembly.toolName ?? assembly.toolCallId} emitted invalid JSON arguments: ${parsed.error}`,
    reason: 'invalid_arguments',
  }
}

function parseToolArguments(text: string): ParsedToolArguments {
  const trimmed = text.trim()
  try {
    return { ok: true, value: JSON.parse(trimmed) }
  } catch {
    const error = /^[{[]/.test(trimmed)
      ? 'Tool call arguments could not be parsed as JSON. Ensure the outer tool payload is valid JSON and escape embedded quotes/newlines inside string fields.'
      : 'Tool call arguments must be encoded as a JSON object or array.'
    return { ok: false, error }
  }
}
