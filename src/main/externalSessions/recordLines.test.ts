/*
 * Checks the line reader with an empty line, a last line without a line feed, and a line larger
 * than one chunk.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { readRecordLines } from './recordLines.ts'

test('a recording is read line by line, and one line that is too long fails by itself', async () => {
  const path = join(useFolder(), 'session.jsonl')
  // Each ñ takes two bytes, so this line has 1,400,000. The first chunk of 1,048,576 bytes ends in
  // the middle of a character, after the 7 bytes before it.
  const long = 'ñ'.repeat(700_000)
  writeFileSync(path, `first\n\n${long}\nlast`)
  const read = async (longest?: number) => {
    const lines: string[] = []
    for await (const line of readRecordLines(path, longest)) lines.push(line)
    return lines
  }
  expect(await read()).toEqual(['first', '', long, 'last'])
  await expect(read(1_000_000)).rejects.toThrow('session.jsonl has a line')
})
