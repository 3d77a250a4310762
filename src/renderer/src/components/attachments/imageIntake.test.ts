/*
 * Checks which images a paste yields and which of them a message takes, with the reason given for
 * the first refusal. Files are zero-filled and made to size, since only type and length decide.
 */
import { expect, test } from 'vitest'
import { addImages, findPastedImages, readImages } from './imageIntake.ts'
import { MAX_IMAGE_BASE64_BYTES } from './mediaLimits.ts'

const MiB = 1024 ** 2
const file = (type: string, size: number) => new File([new Uint8Array(size)], 'file', { type })
const take = async (...files: File[]) => {
  const { images, refusal } = addImages([], await readImages(files))
  return { taken: images.length, refusal }
}

test.each([
  ['cells of a spreadsheet', { 'text/plain': 'a\tb', 'text/html': '<table>' }, 0],
  ['a picture of a web page', { 'text/html': '<img>' }, 1],
  ['a file with its name', { 'text/plain': 'photo.png' }, 1],
])('from %s, so many images are pasted', (_, texts: Record<string, string>, count) => {
  // An array will do for the `FileList`, because `findPastedImages` only spreads it.
  const files = [file('image/png', 1)] as unknown as FileList
  expect(findPastedImages({ files, getData: (type) => texts[type] ?? '' })).toHaveLength(count)
})

test('images that the engine would drop are refused, the first with its reason', async () => {
  const tooLarge = { key: 'composer.imageTooLarge', mb: '3.75' }
  const bitmap = { key: 'composer.imageUnsupportedType', type: 'image/bmp' }
  expect(await take(file('image/png', 6 * MiB), file('image/png', 1))).toEqual({ taken: 1, refusal: tooLarge })
  // Base64 makes 3.5 MiB about 4.67 MiB: one fits under 5 MiB, but two come to about 9.33, over
  // the total of 8.
  expect(await take(file('image/png', 3.5 * MiB), file('image/png', 3.5 * MiB))).toEqual({
    taken: 1,
    refusal: { key: 'composer.imagesTotalTooLarge', mb: '8' },
  })
  // The text file is filtered out without a refusal, so the bitmap's comes first.
  expect(await take(file('text/plain', 1), file('image/bmp', 1), file('image/png', 6 * MiB))).toEqual({
    taken: 0,
    refusal: bitmap,
  })
})

test('an image may be exactly as long as the limit', async () => {
  const prefix = 'data:image/webp;base64,'.length
  // Base64 turns 3 bytes into 4 characters: (5242880 - 23) / 4 rounds down to 1310714 groups, or
  // 3932142 bytes. One byte more starts another group and passes the limit.
  const largest = Math.floor((MAX_IMAGE_BASE64_BYTES - prefix) / 4) * 3
  expect(await take(file('image/webp', largest))).toEqual({ taken: 1 })
  expect(await take(file('image/webp', largest + 1))).toMatchObject({ taken: 0 })
})
