import { isRecord } from '../json/index.ts'

/** Puts something else in place of the values that stand under some names, at any depth. */
export function replaceFields(input: unknown, names: readonly string[], replace: (value: unknown) => unknown): unknown {
  if (names.length === 0) return input
  if (Array.isArray(input)) return input.map((item) => replaceFields(item, names, replace))
  if (!isRecord(input)) return input
  const members = Object.entries(input).map(([name, value]) => {
    const isMeant = names.includes(name) && value !== undefined && value !== null
    return [name, isMeant ? replace(value) : replaceFields(value, names, replace)]
  })
  return Object.fromEntries(members)
}
