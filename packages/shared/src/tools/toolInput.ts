import { z } from 'zod'
import { isRecord } from '../json/index.ts'

/** Checks what a model wrote. The error tells it which fields are wrong. */
export function checkInput<Schema extends z.ZodType>(schema: Schema, input: unknown): z.output<Schema> {
  const checked = schema.safeParse(input)
  if (checked.success) return checked.data
  throw new Error(`Invalid tool input:\n${z.prettifyError(checked.error)}`, { cause: checked.error })
}

/** Many models write null for a field that they leave out. */
export function withoutNulls(input: unknown): unknown {
  if (Array.isArray(input)) return input.map(withoutNulls)
  if (!isRecord(input)) return input
  const members = Object.entries(input).filter(([, value]) => value !== null)
  return Object.fromEntries(members.map(([name, value]) => [name, withoutNulls(value)]))
}
