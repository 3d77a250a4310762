/** An object as it comes out of a JSON document. */
export type JsonObject = Readonly<Record<string, unknown>>

/** Whether a JSON value is an object, and neither null nor a list. */
export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
