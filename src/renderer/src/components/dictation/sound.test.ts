/*
 * Checks the limit for silence and the layout of the WAV file on the same thirty seconds of sound.
 */
import { expect, test } from 'vitest'
import { isSilent, toWav } from './sound.ts'

const SAMPLES = 16_000 * 30

test('a quiet room is silence, and one short word in it is not', async () => {
  // What a microphone hears where nobody speaks.
  const sound = Float32Array.from({ length: SAMPLES }, (_, index) => (index % 2 ? 0.001 : -0.001))
  expect(isSilent(sound)).toBe(true)
  for (let index = 0; index < 3_200; index += 1) sound[200_000 + index] = 0.1 * Math.sin(index / 10)
  expect(isSilent(sound)).toBe(false)

  const file = new DataView(await toWav(sound).arrayBuffer())
  expect(file.byteLength).toBe(44 + 2 * SAMPLES)
  expect(file.getUint32(4, true)).toBe(file.byteLength - 8)
  // Sample 200_016 is the 16th of the word, hence sin(1.6): about 3275, give or take 5.
  expect(file.getInt16(44 + 2 * 200_016, true)).toBeCloseTo(0.1 * Math.sin(1.6) * 32_767, -1)
})
