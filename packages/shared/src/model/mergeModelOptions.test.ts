/*
 * Checks that `metadata` is joined key by key while `y` is replaced, and that a missing side
 * yields the other.
 */
import { expect, test } from 'vitest'
import { mergeModelOptions } from './index.ts'

test('options laid over others keep the metadata of both', () => {
  const base = { x: 1, y: 1, metadata: { a: 1 } }
  expect(mergeModelOptions<object>(base, { y: 2, metadata: { b: 2 } })).toEqual({
    x: 1,
    y: 2,
    metadata: { a: 1, b: 2 },
  })
  expect(mergeModelOptions(base, undefined)).toEqual(base)
  expect(mergeModelOptions(undefined, undefined)).toBeUndefined()
})
