/*
 * Follows a picture on its way to a model: it is recognised by its bytes, charged against a
 * budget, placed in a tool's answer and, for adapters that send only text, moved to a message of
 * the user. Two short base64 heads serve as pictures, enough to be recognised but too short to
 * give a size. A budget state changes with each call, so a test that needs one makes its own.
 */
import type { LanguageModelV3Prompt, LanguageModelV3ToolResultOutput } from '@ai-sdk/provider'
import { describe, expect, test } from 'vitest'
import { isCanonicalBase64Range, parseBase64DataUrlRange } from './base64.ts'
import {
  createMediaBudgetState,
  IMAGE_OMITTED_PLACEHOLDER,
  mapNewestFirst,
  readPictureHead,
  reserveImageMediaBytes,
  rewritePromptToolImages,
  toAiSdkToolResultOutput,
  validateAndReserveImageMedia,
  validateImageMedia,
} from './index.ts'

/**
 * The budget counts characters: 12 here, 8 for `jpeg`. Other lengths would shift the sums below.
 */
const png = 'iVBORw0KGgoA'
const jpeg = '/9j/4AAQ'

describe('the media budget', () => {
  test('admits what fits exactly, and a smaller image after a refused one', () => {
    const state = createMediaBudgetState()
    const budget = { maxTotalMediaBytes: 10, maxImageEncodedBytes: 6 }
    // 6 is admitted, 7 breaks the limit for one image, another 6 would make 12, and 4 brings the
    // sum to exactly 10.
    const reasons = [6, 7, 6, 4].map((size) => reserveImageMediaBytes(size, 0, budget, state)?.reason)
    expect(reasons).toEqual([undefined, 'encoded_limit', 'total_limit', undefined])
    expect(state).toMatchObject({ totalEncodedBytes: 10, keptImages: 2 })
  })

  test('keeps the picture just sent when there is no room for all', () => {
    const state = createMediaBudgetState()
    // Starts at the end: 12, then 8 makes 20 and still fits, then the oldest would make 32. The
    // results keep the list's order, so the refusal stands first.
    const kept = mapNewestFirst([png, jpeg, png], (data) => {
      return validateAndReserveImageMedia('image/png', data, { maxTotalMediaBytes: 20 }, state).ok
    })
    expect(kept).toEqual([false, true, true])
  })
})

describe('an image', () => {
  const limits = { maxEncodedBytes: 100, maxDecodedBytes: 100 }

  test('is known by its own data, whatever its type is said to be', () => {
    expect(validateImageMedia('image/png', jpeg, limits)).toMatchObject({ base64: jpeg, mediaType: 'image/jpeg' })
    // Only the 8 characters behind the comma are counted, not the header.
    expect(validateImageMedia('image/png', `DATA:image/AVIF;base64,${jpeg}`, limits)).toMatchObject({
      ok: true,
      base64: jpeg,
      mediaType: 'image/jpeg',
      encodedBytes: 8,
      decodedBytes: 6,
    })
  })

  // The 104 letters are well-formed base64 and decode to 78 bytes, so only the encoded limit of
  // 100 refuses them. `AAAA` is well-formed too, but its three zero bytes match no signature.
  test.each([
    ['', 'invalid_base64'],
    ['AAA', 'invalid_base64'],
    ['A=AA', 'invalid_base64'],
    ['AA\nA', 'invalid_base64'],
    ['data:image/png,AAAA', 'invalid_base64'],
    ['data:text/html;base64,AAAA', 'invalid_media_type'],
    ['A'.repeat(104), 'encoded_limit'],
    ['AAAA', 'unsupported_format'],
  ])('with the data %j is refused', (data, reason) => {
    expect(validateImageMedia('image/png', data, limits)).toMatchObject({ ok: false, reason })
  })

  // Each WebP row takes its own branch: the extended and lossless forms store a side less one,
  // which the reader adds back. The JPEG row makes it step over a segment first.
  test.each([
    ['PNG', 'iVBORw0KGgoAAAANSUhEUgAAAAMAAAAHAQ==', 7],
    ['GIF', 'R0lGODlhAwAHAA==', 7],
    ['WebP, extended', 'UklGRgAAAABXRUJQVlA4WAoAAAAAAAAAAgAABgAA', 7],
    ['WebP, lossless', 'UklGRgAAAABXRUJQVlA4TAAAAAAvAoABAAAAAAAA', 7],
    ['WebP', 'UklGRgAAAABXRUJQVlA4IAAAAAAAAACdASoDAAcA', 7],
    ['JPEG with a profile before its size', '/9j/4gAEAAD/wAARCAAHAAMDASIA', 7],
  ])('tells its size: %s', (_format, data, side) => {
    expect(readPictureHead(data)?.longestSide).toBe(side)
  })

  test('is read from a part of a longer text', () => {
    const text = '["data:image/png;base64,AA==", "no image"]'
    const url = parseBase64DataUrlRange(text, 2, text.indexOf('"', 2))
    // Offsets count from the start of the whole text: the address begins at 2, and its header is
    // 22 characters long.
    expect(url).toEqual({ mediaType: 'image/png', base64Start: 24, base64End: 28 })
    expect(isCanonicalBase64Range(text, 24, 28)).toBe(true)
    // An empty range passes here, though `validateImageMedia` refuses empty data. The range up to
    // 32 has a length divisible by four, so it fails on its characters.
    expect(isCanonicalBase64Range(text, 24, 24)).toBe(true)
    expect(isCanonicalBase64Range(text, 24, 32)).toBe(false)
    for (const head of ['image/png;charset=a;base64', ';base64', `${'a'.repeat(122)};base64`]) {
      expect(parseBase64DataUrlRange(`data:${head},AA==`, 0, 200)).toBeUndefined()
    }
  })
})

describe('what a tool returned', () => {
  const blocks = [
    { type: 'text', text: 'A cat \ud83d' },
    { type: 'image', data: png, mediaType: 'image/png' },
    { type: 'image', data: 'no image', mediaType: 'image/png' },
  ]
  const image = { type: 'image-data', data: png, mediaType: 'image/png' }

  // Records are not a list of blocks, so they become one JSON text with a placeholder, and the
  // image follows as its own part.
  test.each<[string, unknown, boolean, unknown]>([
    ['text', 'done \ud83d', false, { type: 'text', value: 'done \ufffd' }],
    ['a failure', 'broken', true, { type: 'error-text', value: 'broken' }],
    ['a number', 42, false, { type: 'json', value: 42 }],
    [
      'blocks',
      blocks,
      false,
      {
        type: 'content',
        value: [{ type: 'text', text: 'A cat \ufffd' }, image, { type: 'text', text: IMAGE_OMITTED_PLACEHOLDER }],
      },
    ],
    [
      'records that hold blocks',
      [{ query: 'cat.png', result: [{ type: 'image', data: png, mimeType: 'image/png' }] }],
      false,
      {
        type: 'content',
        value: [{ type: 'text', text: '[{"query":"cat.png","result":["[Image attached]"]}]' }, image],
      },
    ],
  ])('reaches the model: %s', (_, output, isError, expected) => {
    expect(toAiSdkToolResultOutput(output, isError)).toEqual(expected)
  })

  test('carries no image when the tool failed', () => {
    // A failure skips the branch for blocks, and each image gives way to a text before the budget
    // is asked.
    const output = toAiSdkToolResultOutput(blocks, true)
    expect(output.type).toBe('error-json')
    expect(JSON.stringify(output)).not.toContain(png)
  })
})

describe('for a model that takes only text from tools', () => {
  const address = 'https://example.invalid/cat.png'

  test('the media of all results follow in one message of the user', () => {
    // The `file:` address and the file id are refused before anything is charged, so two of the
    // four media parts remain.
    const prompt: LanguageModelV3Prompt = [
      { role: 'user', content: [{ type: 'text', text: 'Look' }] },
      {
        role: 'tool',
        content: [
          toolResult({ type: 'content', value: [{ type: 'image-data', data: png, mediaType: 'image/png' }] }),
          toolResult({ type: 'text', value: 'only text' }),
          toolResult({
            type: 'content',
            value: [
              { type: 'text', text: 'Two more' },
              { type: 'image-url', url: address },
              { type: 'image-url', url: 'file:///secret.png' },
              { type: 'image-file-id', fileId: 'f' },
            ],
          }),
        ],
      },
    ]

    const rewritten = rewritePromptToolImages(prompt)

    expect(rewritten.mutated).toBe(true)
    // Results are visited newest first, yet the files must come out in their original order.
    // Arrays must also match in length, so a third file would fail.
    expect(rewritten.prompt).toMatchObject([
      { role: 'user' },
      {
        role: 'tool',
        content: [
          { output: { type: 'text', value: '[Image attached]' } },
          { output: { type: 'text', value: 'only text' } },
          {
            output: { value: `Two more\n[Image attached]\n${IMAGE_OMITTED_PLACEHOLDER}\n${IMAGE_OMITTED_PLACEHOLDER}` },
          },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'file', data: png, mediaType: 'image/png' },
          { type: 'file', data: new URL(address), mediaType: 'image/*' },
        ],
      },
    ])
  })

  test('a prompt without such results stays as it is', () => {
    const prompt: LanguageModelV3Prompt = [{ role: 'tool', content: [toolResult({ type: 'text', value: 'a' })] }]
    expect(rewritePromptToolImages(prompt)).toEqual({ prompt, mutated: false })
  })
})

function toolResult(output: LanguageModelV3ToolResultOutput) {
  // The rewriting never reads the id, so all results may share one.
  return { type: 'tool-result' as const, toolCallId: 'call', toolName: 'look', output }
}
