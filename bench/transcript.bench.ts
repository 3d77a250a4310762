import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { CoreSessionService } from '@loomdesk/engine-core'
import type { Measurement } from '../tools/bench.ts'
import { median, replaceFile, time } from './measure.ts'

const MESSAGES = 10_000
const ROUNDS = 15

/** What a long transcript costs: to open, to write anew, and to write with one more message. */
export async function bench(): Promise<Measurement[]> {
  // The system's folder for temporary files is often kept in memory, where flushing costs nothing.
  const cache = join(import.meta.dirname, '..', '.cache')
  mkdirSync(cache, { recursive: true })
  const databaseDir = mkdtempSync(join(cache, 'bench-transcript-'))
  const service = new CoreSessionService({ databaseDir, sessionsDir: join(databaseDir, 'sessions') })
  try {
    let messages = Array.from({ length: MESSAGES }, createMessage)
    const bytes = Buffer.from(JSON.stringify(messages))
    const times = { bare: [], open: [], anew: [], added: [] } as Record<'bare' | 'open' | 'anew' | 'added', number[]>
    for (let round = 0; round < ROUNDS; round++) {
      times.bare.push(await time(() => replaceFile(join(databaseDir, 'bare.json'), bytes)))
      times.anew.push(await time(() => service.replaceSessionMessages('long', messages)))
      messages = [...messages, createMessage()]
      times.added.push(await time(() => service.persistSessionMessages('long', messages)))
      times.open.push(await time(() => service.readSessionMessages('long')))
    }
    const bare = median(times.bare)
    const compare = (name: string, milliseconds: number): Measurement => ({
      name: `${name} of ${MESSAGES} messages, ${(bytes.length / 1e6).toFixed(1)} MB`,
      baseline: 'write, flush and rename',
      ratio: milliseconds / bare,
      detail: `${milliseconds.toFixed(1)} ms against ${bare.toFixed(1)} ms`,
    })
    return [
      compare('opening a transcript', median(times.open)),
      compare('writing a transcript anew', median(times.anew)),
      compare('adding a message to a transcript', median(times.added)),
    ]
  } finally {
    service.dispose()
    rmSync(databaseDir, { recursive: true })
  }
}

function createMessage(): ProviderMessage {
  const text = 'A line of an answer, with "quotes" and a line break.\n'.repeat(7)
  return { id: `msg_${crypto.randomUUID()}`, role: 'assistant', content: [{ type: 'text', text }], ts: Date.now() }
}
