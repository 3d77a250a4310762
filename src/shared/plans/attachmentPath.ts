export type AttachmentPathProblem = 'empty' | 'absolute' | 'backslash' | 'outside'

/** What is wrong with the path of an attachment, which is relative to the project, with "/" between its steps. */
export function attachmentPathProblem(path: string): AttachmentPathProblem | undefined {
  const trimmed = path.trim()
  if (trimmed === '') return 'empty'
  if (/^(?:[/\\]|[a-z]:)/i.test(trimmed)) return 'absolute'
  if (trimmed.includes('\\')) return 'backslash'
  return walk(trimmed) ? undefined : 'outside'
}

/** The one form in which a path is stored. */
export function normalizeAttachmentPath(path: string): string {
  const problem = attachmentPathProblem(path)
  const steps = walk(path.trim())
  if (problem || !steps) throw new Error(`Invalid plan attachment path "${path}" (${problem})`)
  return steps.join('/')
}

/** Answers where in the project a file lies, or nothing for one that lies elsewhere. */
export function toProjectRelative(projectFolder: string, path: string): string | undefined {
  // On Windows, paths are case-insensitive, and both slashes separate.
  const isWindows = /^(?:[a-z]:|\\\\)/i.test(projectFolder)
  const [folder = '', file = ''] = [projectFolder, path].map((one) => (isWindows ? one.replaceAll('\\', '/') : one))
  const start = `${folder.replace(/\/+$/, '')}/`
  const [from, whole] = isWindows ? [start.toLowerCase(), file.toLowerCase()] : [start, file]
  return whole.startsWith(from) ? file.slice(start.length) : undefined
}

/** The names along a path, without its detours. Undefined when it climbs out of the project. */
function walk(path: string): string[] | undefined {
  const steps: string[] = []
  for (const step of path.split('/')) {
    if (step === '..' && steps.pop() === undefined) return undefined
    if (step !== '' && step !== '.' && step !== '..') steps.push(step)
  }
  return steps
}
