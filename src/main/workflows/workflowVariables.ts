/*
 * Checks the variables given to a workflow run and returns them in a new object, or throws at the
 * first one that breaks a rule.
 */
import { isRecord, type WorkflowVariables } from '@loomdesk/engine-shared'

const MAX_VARIABLES = 32
const LONGEST_VALUE = 4000
/**
 * One letter and up to 63 further characters, so 64 at most.
 */
const NAME = /^[A-Za-z][A-Za-z0-9_.-]{0,63}$/u

/** Checks what somebody wants every step of a run to know. */
export function readVariables(value: unknown = {}): WorkflowVariables {
  if (!isPlainObject(value)) throw new Error('Workflow variables must be a plain object')
  const entries = Object.entries(value)
  if (entries.length > MAX_VARIABLES) throw new Error(`Workflow variables exceed the limit of ${MAX_VARIABLES} keys`)
  for (const [name, variable] of entries) {
    if (!NAME.test(name)) throw new Error(`Invalid workflow variable name: ${name}`)
    if (!['string', 'number', 'boolean'].includes(typeof variable)) {
      throw new Error(`Workflow variable "${name}" must be a string, number or boolean`)
    }
    // A text of exactly 4000 UTF-16 units still passes.
    if (typeof variable === 'string' && variable.length > LONGEST_VALUE) {
      throw new Error(`Workflow variable "${name}" is too large`)
    }
  }
  return Object.fromEntries(entries) as WorkflowVariables
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  // Accepts object literals and objects without a prototype, but no instances of classes.
  return isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value))
}
