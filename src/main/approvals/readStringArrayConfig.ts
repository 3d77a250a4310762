import { getConfig } from '../platform/index.ts'

/** The texts of a setting that holds a list. Anything else in it is skipped: the file can be edited by hand. */
export function readStringArrayConfig(key: string): string[] {
  const value = getConfig(key)
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []
}
