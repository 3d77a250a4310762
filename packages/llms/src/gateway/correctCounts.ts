import { parseJson } from '@loomdesk/engine-shared'

/** Makes every count of tokens in a stream a number. For any other, adapters refuse the event, and the answer with it. */
export function correctCounts(response: Response): Response {
  const isStream = response.headers.get('content-type')?.includes('text/event-stream')
  if (!response.body || !isStream) return response
  const events = response.body
    .pipeThrough(new TextDecoderStream())
    .pipeThrough(correctLines())
    .pipeThrough(new TextEncoderStream())
  const { status, statusText, headers } = response
  return new Response(events, { status, statusText, headers })
}

function correctLines(): TransformStream<string, string> {
  let begun: string[] = []
  return new TransformStream({
    transform(text, controller) {
      const end = text.lastIndexOf('\n') + 1
      if (end > 0) {
        const lines = [...begun, text.slice(0, end)].join('')
        controller.enqueue(lines.includes('"usage"') ? lines.split('\n').map(correctLine).join('\n') : lines)
        begun = []
      }
      begun.push(text.slice(end))
    },
    flush: (controller) => controller.enqueue(begun.join('')),
  })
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
