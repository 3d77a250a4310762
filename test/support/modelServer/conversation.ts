import { formatDisplayUserInput } from '@loomdesk/engine-shared'
import type { Script, Scripts } from './script.ts'

/** A request's conversation, the same for every kind of API. Neighbouring messages of one side are one turn. */
export interface Turn {
  role: 'user' | 'assistant'
  text: string
  calls: { id: string; name: string; input: unknown }[]
  results: { id: string; text: string }[]
}

/** The client has sent what a real endpoint refuses. */
export class RequestFault extends Error {}

export function addTurn(
  turns: Turn[],
  role: Turn['role'],
  { text = '', calls = [], results = [] }: Partial<Turn>,
): void {
  let turn = turns.at(-1)
  if (turn?.role !== role) {
    turn = { role, text: '', calls: [], results: [] }
    turns.push(turn)
  }
  if (text) turn.text += turn.text ? `\n${text}` : text
  turn.calls.push(...calls)
  turn.results.push(...results)
}

/** Every model API refuses a conversation in which a call has no result or a result has no call. */
export function checkToolResults(turns: readonly Turn[]): void {
  for (const [index, turn] of turns.entries()) {
    const called = new Set((turns[index - 1]?.calls ?? []).map(({ id }) => id))
    for (const { id } of turn.results) {
      if (!called.delete(id))
        throw new RequestFault(`The result of ${id} belongs to no tool call of the answer before it.`)
    }
    if (called.size > 0) throw new RequestFault(`These tool calls have no result: ${[...called].join(', ')}.`)
  }
  if (turns.at(-1)?.calls.length) throw new RequestFault('The conversation ends with a tool call.')
}

/** Finds the script that a conversation plays, and how many of its answers were given. */
export function findScript(scripts: Script | Scripts, turns: readonly Turn[]): { script?: Script; given: number } {
  const countAnswers = (from: number) => turns.slice(from).filter(({ role }) => role === 'assistant').length
  if (isScript(scripts)) return { script: scripts, given: countAnswers(0) }

  const names = new Map(Object.keys(scripts).map((name) => [normalize(name), name]))
  for (const [index, { role, text }] of [...turns.entries()].toReversed()) {
    if (role !== 'user') continue
    const name = formatDisplayUserInput(text)
      .split('\n')
      .map(normalize)
      .findLast((line) => names.has(line))
    if (name !== undefined) return { script: scripts[names.get(name) ?? ''], given: countAnswers(index) }
  }
  const lastQuestion = turns.findLastIndex(({ role, text }) => role === 'user' && text !== '')
  return { script: scripts['*'], given: countAnswers(Math.max(lastQuestion, 0)) }
}

function isScript(scripts: Script | Scripts): scripts is Script {
  return Array.isArray(scripts)
}

function normalize(line: string): string {
  return line
    .trim()
    .toLowerCase()
    .replace(/[.!?]$/, '')
}
