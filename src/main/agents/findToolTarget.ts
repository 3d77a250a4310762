import { isRecord } from '@loomdesk/engine-shared'
import { listPatchedFiles } from '../../shared/patchedFiles.ts'

const LONGEST_TARGET = 120

/** Looked at first. A model may write less telling fields before them, such as the new text of a file. */
const TELLING_FIELDS = ['path', 'command', 'pattern', 'query', 'url']

/** What a tool works on, in one line: what a call names, such as a file, a command or a pattern. */
export function findToolTarget(input: unknown): string | undefined {
  if (typeof input === 'string') {
    const [file = input] = listPatchedFiles(input)
    const [line = ''] = file.trim().split('\n')
    return line.slice(0, LONGEST_TARGET).toWellFormed() || undefined
  }
  if (Array.isArray(input)) return findToolTarget(input[0])
  if (!isRecord(input)) return undefined
  const values = [...TELLING_FIELDS.map((name) => input[name]), ...Object.values(input)]
  for (const value of values) {
    const target = findToolTarget(value)
    if (target !== undefined) return target
  }
  return undefined
}
