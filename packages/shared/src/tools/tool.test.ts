/*
 * Checks how `createTool` fills in limits and describes and checks its input, which JSON Schemas
 * `normalizeToolInputSchema` completes or refuses, and which idempotency keys are accepted. The
 * tool tests start from `basics` and override what they examine; `object` and `text` are the
 * branches from which the schema tables are built.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { createIdempotencyKey, createTool, IdempotencyKeyError, normalizeToolInputSchema } from './index.ts'

const basics = { name: 'look', description: 'Looks.', inputSchema: {}, execute: async () => 'seen' }

test('a tool has the usual limits unless it sets its own', () => {
  expect(createTool(basics)).toMatchObject({ timeoutMs: 30_000, maxRetries: 3 })
  // Zero has to survive as a setting of its own and not give way to the default.
  const own = { timeoutMs: 0, maxRetries: 0 }
  expect(createTool({ ...basics, ...own })).toMatchObject(own)
  const declaration = { owner: 'application', waitsForPerson: true } as const
  expect(createTool({ ...basics, declaration }).timeoutMs).toBeUndefined()
})

test('a model is told what it may leave out of the input', () => {
  const inputSchema = z.object({ path: z.string(), depth: z.number().default(1) })
  // `depth` has a default, so it is missing from `required`, though `execute` still receives a
  // number for it.
  expect(createTool({ ...basics, inputSchema }).inputSchema).toStrictEqual({
    type: 'object',
    properties: { path: { type: 'string' }, depth: { type: 'number', default: 1 } },
    required: ['path'],
  })
})

test('a tool gets its input checked, without the nulls that models write for what they leave out', async () => {
  const inputSchema = z.object({ path: z.string(), depth: z.number().default(1) })
  const tool = createTool({ ...basics, inputSchema, execute: ({ path, depth }) => `${path} ${depth}` })
  const context = { sessionId: 's', agentId: 'a', iteration: 1 }
  // The null is dropped before the check, so the default 1 applies; `z.number().default(1)` itself
  // would refuse null.
  expect(await tool.execute({ path: 'src', depth: null }, context)).toBe('src 1')
  await expect(tool.execute({ depth: 2 }, context)).rejects.toThrow(/Invalid tool input:[^]*path/)
})

const object = { type: 'object' }
const text = { type: 'string' }

// `type` is added where it is missing and the branches allow it: all of `anyOf`, or one of
// `allOf`. A type that is given, or a bare `$ref`, stays.
test.each([
  [{ properties: {} }, { type: 'object', properties: {} }],
  [{ $schema: 'draft', type: 'string' }, { type: 'string' }],
  [
    { type: ['object', 'null'], properties: {} },
    { type: ['object', 'null'], properties: {} },
  ],
  [
    { oneOf: [], anyOf: [object, object] },
    { type: 'object', oneOf: [], anyOf: [object, object] },
  ],
  [{ allOf: [object, {}] }, { type: 'object', allOf: [object, {}] }],
  [{ $ref: '#/a' }, { $ref: '#/a' }],
])('the input schema %j says that it describes an object', (schema, normalized) => {
  expect(normalizeToolInputSchema(schema)).toStrictEqual(normalized)
})

// The second row shows that a good `anyOf` does not make up for a bad `oneOf`.
test.each([
  [{ anyOf: [object, text] }, 'top-level "anyOf" whose branches include non-object types'],
  [{ oneOf: [text], anyOf: [object] }, 'top-level "oneOf" whose branches include non-object types'],
  [{ allOf: [{}] }, 'top-level "allOf" with no branch that asserts type: "object"'],
])('a tool with the input schema %j is refused when it is built', (inputSchema, message) => {
  expect(() => createTool({ ...basics, inputSchema })).toThrow(message)
})

test('an idempotency key is trimmed, and refused when it could be mistaken', () => {
  expect(createIdempotencyKey(` ${'k'.repeat(256)} `)).toBe('k'.repeat(256))
  // The first two are empty after trimming, and 257 is one over the limit.
  for (const key of ['', ' ', 'a b', 'k'.repeat(257), 'ключ']) {
    expect(() => createIdempotencyKey(key)).toThrow(IdempotencyKeyError)
  }
})
