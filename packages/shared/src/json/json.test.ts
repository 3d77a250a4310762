/*
 * Checks the JSON helpers from reading to writing: broken model output is parsed or handed back,
 * cut-off text gets closing brackets only, awkward values still become text, and nested JSON
 * strings are unpacked by schema.
 */
import { expect, test } from 'vitest'
import { addMissingBrackets, normalizeJsonLikeStringsForSchema, parseJsonStream, safeJsonStringify } from './index.ts'

// The order of strategies shows here: a lone unquoted command is kept whole, quotes included,
// before the general repair sees it. With `, "cwd":` behind `ls -la` a further member is
// recognised, so that text goes on to the general repair.
test.each([
  ['  {"a": [1]}', { a: [1] }],
  ['{"path": "a.ts", "text": "half', { path: 'a.ts', text: 'half' }],
  ["{'a': True,}", { a: true }],
  ['{"a": 1,}', { a: 1 }],
  ['{"command": ls -la, "cwd": "/x"}', { command: 'ls -la', cwd: '/x' }],
  ['{"command": pytest -k "a or b" --x=1}', { command: 'pytest -k "a or b" --x=1' }],
  ['{"command": cat <<EOF\n{"a": 1}\nEOF}', { command: 'cat <<EOF\n{"a": 1}\nEOF' }],
])('the arguments %j are read as they were meant', (text, value) => {
  expect(parseJsonStream(text)).toEqual(value)
})

test.each([12, undefined, ' list the files', ' {"a": "b" c "d"} e'])('%j comes back as it was given', (input) => {
  expect(parseJsonStream(input)).toBe(input)
})

// The apostrophe in `it's` follows a letter, not one of `{[,:`, so it opens no quote. `12` is
// refused because more digits might have followed.
test.each([
  ['{"path": "a", "lines": ["b", true', '{"path": "a", "lines": ["b", true]}'],
  ['{"command": "echo \\"{\\""', '{"command": "echo \\"{\\""}'],
  ["{'a': [1,],}", "{'a': [1,],}"],
  ['{"command": echo it\'s}', '{"command": echo it\'s}'],
  ['{"command": "touch a; echo', undefined],
  ['{"command": "touch a\\"', undefined],
  ["{'command': 'touch a}", undefined],
  ['{"command": "awk {print}', undefined],
  ['{"command": rm -r /tmp', undefined],
  ['{"pid": 12', undefined],
  ['{"command": "touch a", "cwd"', undefined],
])('only closing brackets are added to %j', (text, completed) => {
  expect(addMissingBrackets(text)).toBe(completed)
})

// The big integer makes the plain attempt throw. `shared` is written out twice because only
// ancestors count as circular, not siblings.
test('any value has a JSON text', () => {
  const shared = { id: 1n }
  const circular: Record<string, unknown> = { first: shared, second: shared }
  circular.self = [circular]

  expect(safeJsonStringify(circular)).toBe('{"first":{"id":"1"},"second":{"id":"1"},"self":["[Circular]"]}')
  expect(safeJsonStringify(undefined)).toBe('null')
  expect(safeJsonStringify({ toJSON: () => JSON.parse('no JSON') })).toBe('[object Object]')
})

const editSchema = {
  type: 'object',
  properties: {
    path: { type: 'string' },
    edits: { type: 'array', items: { properties: { range: { anyOf: [{ type: 'null' }, { type: ['object'] }] } } } },
  },
}

test('nested values that a model wrote as JSON text are unpacked where the schema wants them', () => {
  const input = { path: '["a"]', edits: '[{"range": "{\\"start\\": 1}"}]', other: '{}' }
  expect(normalizeJsonLikeStringsForSchema(input, editSchema)).toEqual({
    path: '["a"]',
    edits: [{ range: { start: 1 } }],
    other: '{}',
  })
})

// `[1]` stays a string since `range` takes only null or an object. `toBe` checks identity, which
// callers can use to see that nothing changed.
test('arguments with nothing to unpack come back as the same object', () => {
  const input = { path: 'a', edits: [{ range: '[1]' }, { range: '{broken' }] }
  expect(normalizeJsonLikeStringsForSchema(input, editSchema)).toBe(input)
})
