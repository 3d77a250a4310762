import { isRecord } from './isRecord.ts'
import { parseJson } from './parseJson.ts'

type JsonSchema = Record<string, unknown>

/**
 * Models sometimes write a nested object or list as a JSON string. Where the schema expects an object or a list, such a
 * string is replaced by what it holds. The very same value comes back when there was nothing to replace.
 */
export function normalizeJsonLikeStringsForSchema(input: unknown, schema: JsonSchema): unknown {
  const value = parseJsonStringForSchema(input, schema)
  if (Array.isArray(value)) return normalizeItems(value, schema.items)
  return isRecord(value) ? normalizeMembers(value, schema.properties) : value
}

function normalizeItems(list: unknown[], itemSchema: unknown): unknown[] {
  if (!isRecord(itemSchema)) return list
  const items = list.map((item) => normalizeJsonLikeStringsForSchema(item, itemSchema))
  return items.some((item, index) => !Object.is(item, list[index])) ? items : list
}

function normalizeMembers(record: Record<string, unknown>, properties: unknown): Record<string, unknown> {
  if (!isRecord(properties)) return record
  let result = record
  for (const [name, schema] of Object.entries(properties)) {
    if (!Object.hasOwn(record, name) || !isRecord(schema)) continue
    const value = normalizeJsonLikeStringsForSchema(record[name], schema)
    if (!Object.is(value, record[name])) result = { ...result, [name]: value }
  }
  return result
}

/** Parses a text when the schema accepts what it holds. */
function parseJsonStringForSchema(value: unknown, schema: JsonSchema): unknown {
  if (typeof value !== 'string') return value
  const text = value.trim()
  const kind = text.startsWith('[') ? 'array' : text.startsWith('{') ? 'object' : undefined
  if (!kind || !schemaAcceptsKind(schema, kind)) return value
  return parseJson(text) ?? value
}

function schemaAcceptsKind(schema: JsonSchema, kind: string): boolean {
  if (schemaTypes(schema).includes(kind)) return true
  return [schema.anyOf, schema.oneOf, schema.allOf]
    .flatMap((branches) => (Array.isArray(branches) ? branches : []))
    .some((branch) => isRecord(branch) && schemaAcceptsKind(branch, kind))
}

function schemaTypes({ type }: JsonSchema): unknown[] {
  return Array.isArray(type) ? type : [type]
}
