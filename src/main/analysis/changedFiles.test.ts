/*
 * Tests which errors ChangedFiles tells to whom, and how often. A simple search for lines that
 * begin with "wrong" takes the place of the real analysis, on real files in a temporary folder. A
 * test writes a file, notes who changed it, and then hears what is left to tell.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { ChangedFiles } from './changedFiles.ts'

/** Each line that begins with "wrong" is an error. */
function open() {
  const cwd = useFolder()
  const changes = new ChangedFiles({
    async findErrors(_, file) {
      const lines = readFileSync(file, 'utf8').split('\n')
      return lines.flatMap((message, line) =>
        message.startsWith('wrong') ? [{ severity: 'error', code: 1, message, line, character: 0 }] : [],
      )
    },
    onFailure: (error) => expect.unreachable(String(error)),
  })
  // Far longer than the search takes, so hear() answers after all waiting files have been looked
  // through.
  const maxWaitMs = 60_000
  return {
    write: (name: string, text: string) => writeFileSync(join(cwd, name), text),
    remove: (name: string) => rmSync(join(cwd, name)),
    note: (agentId: string, ...names: string[]) =>
      changes.add(
        names.map((name) => join(cwd, name)),
        { agentId, cwd },
      ),
    /** Answers the lines about errors that an agent is told now, or that all are. */
    async hear(agentId?: string): Promise<string[]> {
      const note = await changes.write({ agentId, maxWaitMs })
      note?.confirm()
      // Drops the heading of the note. When there is nothing to tell there is no note, which gives
      // an empty list.
      return note?.text.split('\n').slice(1) ?? []
    },
  }
}

test('each agent hears of the errors in its own files, once, also when their lines move', async () => {
  const { write, note, hear } = open()
  write('a.ts', 'wrong one')
  write('b.ts', 'wrong two')
  note('first', 'a.ts')
  note('second', 'b.ts')
  expect(await hear('first')).toEqual(['a.ts:1:1 - error TS1: wrong one'])
  write('a.ts', '\nwrong one\nwrong one\nwrong more')
  note('first', 'a.ts')
  expect(await hear('first')).toEqual(['a.ts:3:1 - error TS1: wrong one', 'a.ts:4:1 - error TS1: wrong more'])
  expect([await hear(), await hear()]).toEqual([['b.ts:1:1 - error TS1: wrong two'], []])
})

test('of many errors, those that an agent has not been shown come with its next message', async () => {
  const { write, note, hear } = open()
  write('a.ts', 'wrong\n'.repeat(25))
  note('agent', 'a.ts')
  // One note shows 20 errors and counts the rest, 25 - 20 = 5. Those 5 are not taken as told and
  // follow in the next one.
  expect((await hear()).slice(-2)).toEqual(['a.ts:20:1 - error TS1: wrong', expect.stringContaining('and 5 more')])
  expect(await hear()).toEqual([21, 22, 23, 24, 25].map((line) => `a.ts:${line}:1 - error TS1: wrong`))
  expect(await hear()).toEqual([])
})

test('nobody hears of an error that a person has mended, or whose file is gone', async () => {
  const { write, remove, note, hear } = open()
  for (const name of ['a.ts', 'b.ts']) write(name, 'wrong')
  note('agent', 'a.ts', 'b.ts')
  // No file belongs to this agent, so it is told nothing, but the call waits until both errors
  // have been found.
  await hear('nobody')
  write('a.ts', 'right again')
  // A missing file has the modification time 0 and is not searched, so its errors are replaced by
  // none.
  remove('b.ts')
  expect(await hear()).toEqual([])
})
