import type { ChatEvent } from './chatEvent.ts'

/**
 * Names a row by its place in its turn, and work by its first call. The live turn and the stored transcript that takes its
 * place give the same names, so what is on screen stays.
 */
export function rowKey(timeline: readonly ChatEvent[], index: number): string {
  const row = timeline[index]
  if (!row) return ''
  if (row.kind === 'user') return row.clientMessageId ?? row.id
  if (row.kind === 'activity') return row.events.find((event) => 'toolCallId' in event)?.toolCallId ?? row.id
  if (row.kind !== 'assistant' && row.kind !== 'reasoning') return row.id
  let place = 0
  for (let before = index - 1; before >= 0; before -= 1) {
    const earlier = timeline[before]
    if (earlier?.kind === 'user') return `${earlier.clientMessageId ?? earlier.id}/${row.kind}-${place}`
    const events = earlier?.kind === 'activity' ? earlier.events : [earlier]
    place += events.filter((event) => event?.kind === row.kind).length
  }
  return `${row.kind}-${place}`
}
