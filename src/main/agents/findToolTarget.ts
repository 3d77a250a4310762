import { isRecord } from '@loomdesk/engine-shared'

const LONGEST_TARGET = 120

/** What a tool works on, in one line: the first thing that a call names, such as a file, a command or a pattern. */
export function findToolTarget(input: unknown): string | undefined {
  if (typeof input === 'string') {
    const [line = ''] = input.trim().split('\n')
    return line.slice(0, LONGEST_TARGET).toWellFormed() || undefined
  }
  if (Array.isArray(input)) return findToolTarget(input[0])
  return isRecord(input) ? findToolTarget(Object.values(input)[0]) : undefined
}
