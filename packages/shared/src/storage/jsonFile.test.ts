import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readJsonFile, writeFileAtomic, writeJsonAtomic } from './index.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'engine-storage-'))
  file = join(folder, 'new', 'settings.json')
})

afterEach(() => rmSync(folder, { recursive: true }))

test('what was written is read back, and replacing a file can close it to others', () => {
  expect(readJsonFile(file)).toBeUndefined()
  writeJsonAtomic(file, { a: 1 }, { space: 2 })
  expect(readFileSync(file, 'utf8')).toBe('{\n  "a": 1\n}')
  writeFileAtomic(file, '{"a":2}', { mode: 0o600 })
  expect(readJsonFile(file)).toEqual({ a: 2 })
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(readdirSync(join(folder, 'new'))).toEqual(['settings.json'])
})

test('a damaged file raises an error that says where its contents are', () => {
  writeFileAtomic(file, 'damaged')
  const preservedPath = `${file}.corrupt-0`
  expect(() => readJsonFile(file)).toThrow(
    expect.objectContaining({
      name: 'CorruptFileError',
      message: `Failed to read JSON file "${file}": its original contents were preserved at "${preservedPath}".`,
      filePath: file,
      preservedPath,
      cause: expect.any(SyntaxError),
    }),
  )
  expect(readFileSync(preservedPath, 'utf8')).toBe('damaged')
  expect(readJsonFile(file)).toBeUndefined()
})
