/*
 * Measures the session service on a transcript of 10,000 messages: replacing it, persisting it
 * with one message more, and reading it back. The baseline for all three is the bare replacement
 * of a file that holds the same messages as JSON. The jobs take turns on one stored session, so
 * each works on what the one before has left.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { CoreSessionService } from '@loomdesk/engine-core/sessions'
import { makeFolderOnDisk, type Measurement, replaceFile, timeByTurns } from './measure.ts'

const MESSAGES = 10_000
const ROUNDS = 15

export const title = 'A transcript of 10,000 messages, 5 MB'

/** What a long transcript costs: to open, to write anew, and to write with one more message. */
export async function bench(): Promise<Measurement[]> {
  const databaseDir = makeFolderOnDisk()
  const service = new CoreSessionService({ databaseDir, sessionsDir: join(databaseDir, 'sessions') })
  try {
    let messages = Array.from({ length: MESSAGES }, createMessage)
    const bytes = Buffer.from(JSON.stringify(messages))
    const times = await timeByTurns(ROUNDS, {
      bare: () => replaceFile(join(databaseDir, 'bare.json'), bytes),
      // This comes before `open` in a round, so the session exists by the time it is read.
      anew: () => service.replaceSessionMessages('long', messages),
      // Builds a new array and keeps it, so the transcript grows by one message a round and the
      // next `anew` writes the longer one. The bytes of the baseline stay at 10,000 messages.
      added: () => service.persistSessionMessages('long', (messages = [...messages, createMessage()])),
      open: () => service.readSessionMessages('long'),
    })
    const baseline = { name: 'write, flush and rename', value: times.bare }
    return [
      { name: 'to open it', value: times.open, unit: 'ms', baseline },
      { name: 'to add a message', value: times.added, unit: 'ms', baseline },
      { name: 'to write it anew', value: times.anew, unit: 'ms', baseline },
    ]
  } finally {
    await service.dispose()
    rmSync(databaseDir, { recursive: true })
  }
}

function createMessage(): ProviderMessage {
  // Seven lines of 53 characters make 371. The quotes and line breaks need escapes in JSON, which
  // brings the text to 392 and gives the parser some work.
  const text = 'A line of an answer, with "quotes" and a line break.\n'.repeat(7)
  return { id: `msg_${crypto.randomUUID()}`, role: 'assistant', content: [{ type: 'text', text }], ts: Date.now() }
}
