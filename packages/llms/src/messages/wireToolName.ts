import { createHash } from 'node:crypto'

const MAX_LENGTH = 64

/**
 * A tool's name as the model APIs accept it: letters, digits, "_" and "-", at most 64 of them. Most names stay as they
 * are. A changed one ends in a piece of its own hash, so that no two tools become one.
 */
export function toWireToolName(name: string): string {
  if (/^[\w-]{1,64}$/.test(name)) return name
  const hash = createHash('sha256').update(name).digest('hex').slice(0, 8)
  return `${name.replaceAll(/[^\w-]/g, '_').slice(0, MAX_LENGTH - hash.length - 1)}_${hash}`
}
