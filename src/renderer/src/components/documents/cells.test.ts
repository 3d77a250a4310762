/*
 * Checks how typed texts become cell values and how dates are written back, in English and
 * Spanish, and how columns are named.
 */
import type { CellValue } from '@loomdesk/ipc/areas/documents'
import { afterEach, expect, test } from 'vitest'
import { setLanguage, type Language } from '../../i18n/index.ts'
import { cellTexts, getColumnLabel } from './cells.ts'

// The language is shared by the whole module, so a Spanish case would otherwise reach the next
// test.
afterEach(() => setLanguage('en'))

test.each<[language: Language, typed: string, value: CellValue]>([
  ['en', ' 12 ', 12],
  ['en', '0', 0],
  ['en', '0.50', 0.5],
  ['en', '-1,234.5', -1234.5],
  ['es', '0,5', 0.5],
  ['es', '-1.234,5', -1234.5],
  ['en', '2e3', 2000],
  ['en', '012', '012'],
  ['en', '+34600', '+34600'],
  ['en', '1234567890123456', '1234567890123456'],
  ['en', '0x10', '0x10'],
  ['en', 'TRUE', true],
  ['en', '  ', null],
  ['en', 'word ', 'word '],
  ['en', '=A1+1', '=A1+1'],
  ['en', '1/2/2027', '1/2/2027'],
])('in %s, %j becomes %j', async (language, typed, value) => {
  await setLanguage(language)
  // Nothing is among dates here, so 1/2/2027 stays as typed although it could be one.
  expect(cellTexts().read(typed, () => false)).toBe(value)
})

// Without a fourth entry, the value has to be written back unchanged, as with 2/30/2027, a day
// that does not exist.
test.each<[language: Language, typed: string, value: string, written?: string]>([
  ['en', '1/2/2027', '2027-01-02T00:00:00.000Z', '01/02/2027'],
  ['es', '2/1/27 9:30', '2027-01-02T09:30:00.000Z', '02/01/2027 09:30'],
  ['es', '2027-01-02', '2027-01-02T00:00:00.000Z', '02/01/2027'],
  ['en', '10:30:15', '1899-12-30T10:30:15.000Z', '10:30:15'],
  ['en', '2/30/2027', '2/30/2027'],
  ['en', 'tomorrow', 'tomorrow'],
])('among dates in %s, %j becomes %j', async (language, typed, value, written = value) => {
  await setLanguage(language)
  const { read, write } = cellTexts()
  expect(read(typed, () => true)).toBe(value)
  expect(write(value)).toBe(written)
})

test('columns are counted in letters', () => {
  // 702 is 26 × 27, so its last letter is A and the rest, 26, gives AA before it.
  expect([0, 25, 26, 27, 701, 702].map(getColumnLabel)).toEqual(['A', 'Z', 'AA', 'AB', 'ZZ', 'AAA'])
})
