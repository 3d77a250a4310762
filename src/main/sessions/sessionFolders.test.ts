/*
 * Checks on real files that packing and unpacking a transcript loses nothing. Each test starts
 * with one plain transcript in a fresh temporary folder, which is removed afterwards.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { compressTranscript, decompressTranscript } from './sessionFolders.ts'

let folder: string
let transcript: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'session-folders-'))
  mkdirSync(join(folder, 'a'))
  transcript = join(folder, 'a', 'a.messages.json')
  // Each é takes two bytes in UTF-8, so the file has 2,000 bytes, and saving more than 1,900 means
  // a packed file under 100.
  writeFileSync(transcript, 'é'.repeat(1_000))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('An archived transcript takes less space and comes back unchanged', async () => {
  const { savedBytes } = await compressTranscript(folder, 'a')
  expect(savedBytes).toBeGreaterThan(1_900)
  expect(readdirSync(join(folder, 'a'))).toEqual(['a.messages.json.gz'])
  // The plain file is gone by now, so reading it fails and the call reports no change, leaving the
  // packed file alone.
  expect(await compressTranscript(folder, 'a')).toEqual({ changed: false, savedBytes: 0 })

  expect(await decompressTranscript(folder, 'a')).toEqual({ changed: true, savedBytes: -savedBytes })
  expect(readFileSync(transcript, 'utf8')).toBe('é'.repeat(1_000))
  expect(readdirSync(join(folder, 'a'))).toEqual(['a.messages.json'])
})

test('A crash between the two files costs no message that came later', async () => {
  await compressTranscript(folder, 'a')
  // Now both files exist, and the plain one must win.
  writeFileSync(transcript, 'newer')
  expect(await decompressTranscript(folder, 'a')).toEqual({ changed: false, savedBytes: 0 })
  expect(readFileSync(transcript, 'utf8')).toBe('newer')
  expect(existsSync(`${transcript}.gz`)).toBe(false)
})

test('A transcript that cannot be put back is an error, not an empty one', async () => {
  rmSync(transcript)
  writeFileSync(`${transcript}.gz`, 'damaged')
  // Unpacking fails before anything is written or removed, so the packed file survives.
  await expect(decompressTranscript(folder, 'a')).rejects.toThrow('incorrect header check')
  expect(readFileSync(`${transcript}.gz`, 'utf8')).toBe('damaged')
})
