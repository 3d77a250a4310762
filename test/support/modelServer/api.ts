import { createHash } from 'node:crypto'
import { isRecord } from '@loomdesk/engine-shared'
import type { Turn } from './conversation.ts'
import type { TokenUsage } from './script.ts'

/** One kind of model API: how it writes down a conversation, an answer and a failure. */
export interface ModelApi {
  /** Reads a request. Throws a `RequestFault` for what a real endpoint refuses. */
  readTurns(body: JsonObject, account?: string): Turn[]
  openAnswer(request: AnswerRequest): AnswerWriter
  failure(type: string, message: string): JsonObject
  /** What stands behind the last event of a whole answer. */
  lastLine?: string
}

interface AnswerRequest {
  body: JsonObject
  model: string
  /** Unique among all answers. */
  id: string
  /** The tokens of the prompt, as far as they are known before the answer. */
  usage: TokenUsage
  /** Sends one event of the stream. */
  send(data: JsonObject, event?: string): void
}

/** Takes an answer piece by piece. Blocks open and close by themselves. */
export interface AnswerWriter {
  think(piece: string): void
  /** Ends the reasoning. */
  sign(signature: string): void
  say(piece: string): void
  call(id: string, name: string): void
  /** The next piece of the call's JSON text. */
  callInput(piece: string): void
  search?(id: string, query: string): void
  finish(reason: 'stop' | 'tool-calls' | 'max-tokens', usage: TokenUsage): void
  fail(type: string, message: string, error?: JsonObject): void
}

export type JsonObject = Record<string, unknown>

/** A thought is only taken back for the model that had it. */
export function signatureOf(thinking: string, model: unknown): string {
  return createHash('sha256')
    .update(`${String(model)}: ${thinking}`)
    .digest('base64')
}

/** The objects of a list, or of nothing. */
export function listOf(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** The text of a message's content, which is a text or a list of parts. */
export function contentText(content: unknown): string {
  if (typeof content === 'string') return content
  return listOf(content)
    .map(({ text }) => textOf(text))
    .filter(Boolean)
    .join('\n')
}

/** What a JSON text holds, or the text itself when it is broken. */
export function parseInput(text: unknown): unknown {
  try {
    return JSON.parse(textOf(text))
  } catch {
    return text
  }
}
