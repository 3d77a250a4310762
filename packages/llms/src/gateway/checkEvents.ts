import { parseJson } from '@loomdesk/engine-shared'
import { PLAN_LIMIT, readPlanLimit } from './planLimit.ts'

/** Far more than a model says at once, also with the pictures and the encrypted thoughts that some events repeat. */
const MAX_EVENT_BYTES = 16 * 1024 * 1024

const LINE_FEED = 10
const CARRIAGE_RETURN = 13

/**
 * Passes on the events of an answer, the odd numbers of tokens among them corrected. It ends an answer that sends too much
 * without a blank line, which is what ends an event. Whoever reads events keeps each one in memory until then, and says
 * only that the connection broke: `onFailure` learns more. It also learns when a plan that is used up goes on, which
 * adapters leave out.
 */
export function checkEvents(response: Response, onFailure: (error: unknown) => void): Response {
  if (!response.body) return response
  let size = 0
  let previous = 0
  let begunLine: Uint8Array[] = []
  const check = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      for (const byte of chunk) {
        if (byte === CARRIAGE_RETURN) continue
        size = byte === LINE_FEED && previous === LINE_FEED ? 0 : size + 1
        previous = byte
      }
      if (size > MAX_EVENT_BYTES) {
        const error = new Error('The provider sent a single event of more than 16 MB.')
        onFailure(error)
        throw error
      }
      const end = chunk.lastIndexOf(LINE_FEED) + 1
      if (end > 0) {
        const lines = Buffer.concat([...begunLine, chunk.subarray(0, end)])
        const limit = lines.includes(PLAN_LIMIT) ? findPlanLimit(lines) : undefined
        if (limit) onFailure(limit)
        controller.enqueue(correctCounts(lines))
        begunLine = []
      }
      if (end < chunk.length) begunLine.push(chunk.subarray(end))
    },
    flush(controller) {
      if (begunLine.length > 0) controller.enqueue(Buffer.concat(begunLine))
    },
  })
  const { status, statusText, headers } = response
  return new Response(response.body.pipeThrough(check), { status, statusText, headers })
}

function findPlanLimit(lines: Buffer): unknown {
  const events = lines
    .toString()
    .split('\n')
    .map((line) => (line.startsWith('data:') ? parseJson(line.slice(5)) : undefined))
  return events.find((event) => readPlanLimit(event))
}

/** For a number of tokens that is none, adapters refuse the event, and the whole answer with it. */
function correctCounts(lines: Buffer): Uint8Array {
  if (!lines.includes('"usage"')) return lines
  return Buffer.from(lines.toString().split('\n').map(correctLine).join('\n'))
}

function correctLine(line: string): string {
  const event = line.startsWith('data:') && line.includes('"usage"') ? parseJson(line.slice(5)) : undefined
  if (event === undefined) return line
  let isCorrected = false
  const json = JSON.stringify(event, (name, value: unknown) => {
    if (!name.endsWith('_tokens') || isCount(value)) return value
    isCorrected = true
    const count = Number(value)
    return isCount(count) ? count : 0
  })
  return isCorrected ? `data: ${json}` : line
}

function isCount(value: unknown): boolean {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
}
