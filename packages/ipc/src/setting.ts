import { z } from 'zod'
import type { Settings } from './contract.ts'

export type SettingKey = keyof Settings

/** What an area's settings add: `interface Settings extends SettingValues<typeof signCommits | typeof template> {}`. */
export type SettingValues<Declared extends Setting> = {
  [One in Declared as One['key']]: One extends Setting<string, infer Value> ? Value : never
}

/** One choice of the application's configuration, under a key of `config.json`. */
export interface Setting<Key extends string = string, Value = unknown> extends SettingTraits {
  readonly key: Key
  readonly schema: z.ZodType<Value>
  /** Holds while nobody has chosen, and in place of a stored value that the schema refuses. */
  readonly default: Value
  /** What such a stored value, which somebody may have typed, holds instead of the default. */
  mend?(stored: unknown): Value | undefined
}

interface SettingTraits {
  /**
   * Who chooses. What belongs to a service changes only through that service's own channels, which also show it; what
   * belongs to the organisation is read from its policy alone.
   */
  readonly changedBy: 'person' | 'service' | 'organization'
  /**
   * Whether the person's other machines get it: as one value, or as a set, where the entries of both sides are kept when both
   * have changed. An organisation can impose what travels. Credentials, and what describes or protects one computer, never
   * do.
   */
  readonly travels?: 'value' | 'set'
  /** A stored value that the schema refuses fails the reading: the default would allow more than the person chose. */
  readonly mustBeValid?: true
}

/**
 * Declares a setting: `setting('git.signCommits', { schema: z.boolean(), default: false })`. What is stored is what the schema
 * makes of a value, and the message that the schema gives for a refused value is what people read.
 */
export function setting<Key extends string, Schema extends z.ZodType>(
  key: Key,
  declaration: Partial<SettingTraits> & {
    schema: Schema
    default: z.output<Schema>
    mend?(stored: unknown): z.output<Schema> | undefined
  },
): Setting<Key, z.output<Schema>>
/** Without a default it has no value until somebody chooses one. */
export function setting<Key extends string, Schema extends z.ZodType>(
  key: Key,
  declaration: { schema: Schema } & Partial<SettingTraits>,
): Setting<Key, z.output<Schema> | undefined>
export function setting(
  key: string,
  declaration: { schema: z.ZodType; default?: unknown } & Partial<SettingTraits>,
): Setting {
  return { changedBy: 'person', default: undefined, ...declaration, key }
}

/**
 * A list of texts. Anything else in it is skipped, because the file can be edited by hand. For the same reason a single text
 * is a list, too: a rule that forbids something would be lost with its brackets.
 */
export const textList = z
  .preprocess((value) => (typeof value === 'string' ? [value] : value), z.array(z.unknown()))
  .transform((items) => items.filter((item): item is string => typeof item === 'string'))
