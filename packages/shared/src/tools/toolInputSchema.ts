/**
 * Brings a tool's input schema into a form whose top level names the type object, or throws when a
 * union or intersection there cannot be shown to describe one. A schema that already names a
 * single type, or gives no hint at all, passes through without its `$schema` entry.
 */
type JsonSchema = Record<string, unknown>

/** Makes a schema say at its top level that it describes an object, as the model APIs require of a tool's input. */
export function normalizeToolInputSchema(inputSchema: JsonSchema): JsonSchema {
  const { $schema: _, ...schema } = inputSchema
  if (typeof schema.type === 'string') return schema
  if ('properties' in schema || 'required' in schema || 'additionalProperties' in schema) return asObject(schema)

  // An empty list counts as absent. When several keywords have branches, only the first in this
  // order is judged.
  const keyword = (['oneOf', 'anyOf', 'allOf'] as const).find((name) => branchesOf(schema, name).length > 0)
  if (!keyword) return schema
  const branches = branchesOf(schema, keyword)
  if (keyword === 'allOf') {
    // An input must satisfy all branches of allOf together, so one that demands an object is
    // enough.
    if (branches.some(isObjectSchema)) return asObject(schema)
    throw new Error(
      'Tool inputSchema must describe an object at the top level, but the schema has a top-level "allOf" with no branch that asserts type: "object". Add type: "object" to at least one allOf branch to make the object constraint explicit.',
    )
  }
  if (branches.every(isObjectSchema)) return asObject(schema)
  throw new Error(
    `Tool inputSchema must describe an object at the top level, but the schema has a top-level "${keyword}" whose branches include non-object types. Pass the strict object schema as inputSchema and reserve union/coercion schemas for use inside execute().`,
  )
}

/** A `type` that lists several names stays as it is. */
function asObject(schema: JsonSchema): JsonSchema {
  return { type: 'object', ...schema }
}

function branchesOf(schema: JsonSchema, keyword: string): unknown[] {
  const branches = schema[keyword]
  return Array.isArray(branches) ? branches : []
}

function isObjectSchema(schema: unknown): boolean {
  // Looks only at the branch itself, so a nested union or a `$ref` does not count as an object.
  return typeof schema === 'object' && schema !== null && 'type' in schema && schema.type === 'object'
}
