/*
 * Writes job logs into a folder of their own and reads them back. The first test drives writer and
 * reader together, so that offsets must hold while older output is dropped. The second writes the
 * log by hand and tests only where a chunk is cut.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { JobLogWriter, readJobLog } from './jobLog.ts'

/**
 * Ten bytes each, so ten lines fill a piece of 100 and line n begins at offset 10n.
 */
const line = (index: number) => `line ${String(index).padStart(4, '0')}\n`

test('a log keeps the newest part of its output, and the places in it stay what they were', () => {
  const path = join(useFolder(), 'combined.log')
  const log = new JobLogWriter(path, 100)
  const read = (offset: number, limit = 1_000) => readJobLog(path, { offset, limit, isComplete: false })
  log.append(line(0))
  expect(read(0)).toEqual({ text: line(0), offset: 0, nextOffset: 10 })
  let offset = 10
  for (let index = 1; index < 100; index += 1) {
    log.append(line(index))
    const chunk = read(offset)
    expect(chunk).toEqual({ text: line(index), offset, nextOffset: offset + 10 })
    offset = chunk.nextOffset
  }
  const kept = read(0)
  expect(kept.text).toMatch(/^line 00[89]\d\n/)
  expect(kept.text).toContain(line(99))
  expect(kept.offset + kept.text.length).toBe(1_000)
  expect(read(-25).text).toBe(line(98) + line(99))
})

// The word ñandú takes seven bytes: a limit of 6 cuts ú in two, and -6 begins inside ñ.
test.each([
  ['whole lines', 'one\ntwo\nthr', { offset: 0, limit: 9, isComplete: false }, 'one\ntwo\n'],
  ['a line that does not end yet', 'one\ntwo', { offset: 4, limit: 9, isComplete: false }, 'two'],
  ['the last words of a job', 'one\ntwo', { offset: 0, limit: 9, isComplete: true }, 'one\ntwo'],
  ['whole characters', 'ñandú', { offset: 0, limit: 6, isComplete: false }, 'ñand'],
  ['whole characters from the end', 'ñandú', { offset: -6, limit: 6, isComplete: true }, 'andú'],
  ['nothing behind the end', 'one', { offset: 9, limit: 9, isComplete: true }, ''],
])('a chunk of a log holds %s', (_, output, range, text) => {
  const path = join(useFolder(), 'combined.log')
  writeFileSync(path, output)
  expect(readJobLog(path, range).text).toBe(text)
})
