/*
 * Drives `StoredFile` against real files in a fresh folder for each test, and now and then makes
 * `node:fs` answer something else. Most tests change the file through one object and look at it
 * through a new one, so that the result comes from the disk and not from what the first object
 * remembers. Reports of damage gather in `damages`, which shows both what was reported and that
 * nothing was.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { z } from 'zod'
import { useFolder } from '../../../../test/support/folder.ts'
import { type FileDamage, NewerFileError, StoredFile } from './index.ts'

// The real functions, each of which a test can make fail.
vi.mock(import('node:fs'), { spy: true })

/**
 * Loose objects keep fields that the schema does not name, which lets them survive a change.
 */
const Notes = z.looseObject({ version: z.literal(2), notes: z.array(z.looseObject({ text: z.string() })) })
type Notes = z.infer<typeof Notes>

let folder: string
let path: string
let damages: FileDamage[]

beforeEach(() => {
  folder = useFolder()
  path = join(folder, 'notes.json')
  damages = []
})

afterEach(() => vi.resetAllMocks())

const onDamage = (damage: FileDamage) => damages.push(damage)

/** As another process would. */
function open(options?: { survivesRemoval: boolean }): StoredFile<Notes> {
  return new StoredFile(path, { schema: Notes, empty: { version: 2, notes: [] }, onDamage, ...options })
}

const add = (text: string) => (file: Notes) => ({ ...file, notes: [...file.notes, { text }] })
const listTexts = (file = open()) => file.read().notes.map(({ text }) => text)

test('each change is made to what others have written, and one that fails or changes nothing writes nothing', async () => {
  const texts = Array.from({ length: 20 }, (_, index) => `note ${index}`)
  // What would be stored equals the formatted `empty`, so no file comes into being.
  await open().change((file) => file)
  expect(readdirSync(folder)).toEqual([])
  // Twenty objects compete for one file. Each loads it only once it holds the lock; loading
  // earlier would lose the notes of others.
  await Promise.all(texts.map((text) => open().change(add(text))))
  open().changeSync(add('last'))
  const failing = open().change((file) => {
    // This alters only the loaded copy, as the error comes before anything is stored.
    file.notes.pop()
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  expect(listTexts()).toEqual([...texts, 'last'])
})

test('an entry that cannot be read is left out and stays in the file, as do fields of a newer version', async () => {
  const [good, bad, odd] = [{ text: 'a', colour: 'red' }, { text: 1 }, 'b']
  writeFileSync(path, JSON.stringify({ version: 2, notes: [bad, good, odd], more: true }))
  expect(listTexts()).toEqual(['a'])
  // The schema sees only `good`. On writing, the refused entries go back by index, lowest first:
  // `bad` at 0, then `odd` at 2, which pushes the new note to 3.
  await open().change(add('c'))
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    version: 2,
    notes: [bad, good, odd, { text: 'c' }],
    more: true,
  })
  expect(damages).toEqual([])
})

// The first text is not JSON. The second is, but its fault lies outside any list entry, so nothing
// can be left out to mend it.
test.each(['{"version":2,"notes":[', '{"version":2}'])(
  'a damaged file is kept aside, and goes on as it was known last: %s',
  async (damaged) => {
    const file = open()
    await file.change(add('a'))
    writeFileSync(path, damaged)
    // The person may be about to mend it.
    expect(listTexts(file)).toEqual(['a'])
    expect(readdirSync(folder)).toEqual(['notes.json'])

    await file.change(add('b'))
    expect(listTexts()).toEqual(['a', 'b'])
    expect(readFileSync(`${path}.corrupt-0`, 'utf8')).toBe(damaged)

    // A new object has no earlier state to go by, so this time the list begins empty.
    writeFileSync(path, damaged)
    expect(listTexts()).toEqual([])
    expect(damages).toMatchObject([
      { preservedPath: `${path}.corrupt-0`, startsAnew: false },
      { preservedPath: `${path}.corrupt-1`, startsAnew: true },
    ])
  },
)

test.each([
  [true, ['a']],
  [false, []],
])('whoever removes a file that survives removal (%j) leaves %j', async (survivesRemoval, left) => {
  const file = open({ survivesRemoval })
  await file.change(add('a'))
  rmSync(path)
  expect(listTexts(file)).toEqual(left)
  // Even a change that alters nothing puts a file that survives removal back on the disk, from the
  // remembered text.
  await file.change((notes) => notes)
  expect(listTexts()).toEqual(left)
})

test('a file that another program has emptied to write it is waited for', async () => {
  writeFileSync(path, JSON.stringify({ version: 2, notes: [{ text: 'a' }] }))
  // Holds the clock at the last write, so the file counts as just written however slowly the test
  // runs.
  vi.spyOn(Date, 'now').mockReturnValue(statSync(path).mtimeMs)
  vi.mocked(readFileSync).mockReturnValueOnce('').mockReturnValueOnce('{"version":2,')
  expect(listTexts()).toEqual(['a'])
  vi.mocked(readFileSync).mockReturnValueOnce('')
  await open().change(add('b'))
  expect(listTexts()).toEqual(['a', 'b'])
  expect(readdirSync(folder)).toEqual(['notes.json'])
})

test('the file of a newer version is neither read nor written', async () => {
  const file = open()
  await file.change(add('a'))
  // `notes` would fail the schema as well, but the version is looked at first, so this is no
  // damage.
  const newer = '{"version":3,"notes":{}}'
  writeFileSync(path, newer)
  expect(() => file.read()).toThrow(NewerFileError)
  await expect(open().change(add('b'))).rejects.toThrow(`${path} was written by a newer LoomDesk`)
  expect(readFileSync(path, 'utf8')).toBe(newer)
  expect(damages).toEqual([])
})
