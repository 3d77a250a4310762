/** An object as it comes out of a JSON document. */
export type JsonObject = Readonly<Record<string, unknown>>
