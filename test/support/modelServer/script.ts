import type { ModelRequest } from './modelServer.ts'

/**
 * What a model says in a conversation, answer by answer:
 *
 *     [
 *       [{ think: 'The file should say it.' }, 'I look.', { call: 'read_files', input: { files: [{ path: 'a.txt' }] } }],
 *       'It says hello.',
 *     ]
 *
 * The first request gets the first answer, the one with the tool's result the second. An answer that begins with `fail`
 * is only in the way: the same request, made again, gets the next one. The last answer fails as often as it is asked for.
 */
export type Script = readonly Answer[]

/** What is streamed, in this order. A function sees the request first, for example to speak of a tool's result. */
export type Answer =
  | AnswerPart
  | readonly AnswerPart[]
  | ((request: ModelRequest) => AnswerPart | readonly AnswerPart[])

export type AnswerPart =
  | string
  /** Reasoning. It is signed, and the server refuses it when it comes back altered. */
  | { think: string }
  /** A tool call, streamed in pieces. An input that is text is sent as it stands, broken JSON included. */
  | { call: string; input?: unknown }
  /** A search of the web that the provider runs on its own side. Only Anthropic's API knows it here. */
  | { search: string }
  /** Milliseconds before the next part, or what has to happen first. `Infinity` waits until the client hangs up. */
  | { wait: number | Promise<unknown> }
  /** Milliseconds between the pieces from here on. */
  | { pace: number }
  /** At the beginning an HTTP status, later an error inside the stream. `error` adds to what is said of it. */
  | { fail: number; message?: string; retryAfter?: number | string; error?: Record<string, unknown> }
  /** Sent with the answer, wherever it stands in it. */
  | { headers: Record<string, string> }
  /** What the answer is said to have cost. Otherwise it is counted. */
  | { usage: Partial<TokenUsage> }
  /** The model reached its output limit; the connection broke; or it closed although the answer was not whole. */
  | { end: 'max-tokens' | 'broken' | 'unfinished' }

export interface TokenUsage {
  /** The whole prompt, with what was read from the cache or written to it. */
  input: number
  cacheRead: number
  cacheWrite: number
  /** The whole answer, with its reasoning. */
  output: number
  reasoning: number
}

/** Scripts by the message that starts them. "*" is played for every other message. */
export type Scripts = Readonly<Record<string, Script>>

export function partsOf(answer: Answer, request: ModelRequest): readonly AnswerPart[] {
  return [typeof answer === 'function' ? answer(request) : answer].flat()
}

/** The answer that follows after so many given ones, with the failures that stand before it. */
export function answersAt(script: Script, given: number): { failures: Answer[]; answer?: Answer } {
  let failures: Answer[] = []
  let passed = 0
  for (const answer of script) {
    if (failsAtOnce(answer)) {
      failures.push(answer)
    } else if (passed === given) {
      return { failures, answer }
    } else {
      passed += 1
      failures = []
    }
  }
  return { failures }
}

function failsAtOnce(answer: Answer): boolean {
  if (typeof answer === 'function') return false
  const [first] = [answer].flat()
  return typeof first === 'object' && 'fail' in first
}
