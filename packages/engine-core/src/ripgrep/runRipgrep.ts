import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chooseIgnoreRules } from './ignoreRules.ts'

export interface RipgrepRun {
  cwd: string
  /** What ends each record of the output: a line feed, or NUL for a list of paths. */
  separator: '\n' | '\0'
  signal?: AbortSignal
}

export class RipgrepError extends Error {
  override name = 'RipgrepError'
  readonly stderr: string
  readonly exitCode: number | null

  constructor(stderr: string, exitCode: number | null) {
    super(stderr.trim() || `rg exited with code ${exitCode}`)
    this.stderr = stderr
    this.exitCode = exitCode
  }
}

const commonArgs = [
  // A person's own settings could change the output, and even run a program for each file.
  '--no-config',
  '--no-ignore-messages',
  '--hidden',
  '--glob=!.git',
  // A line feed in a name would end the record.
  '--glob=!*\n*',
  '--null',
  '--path-separator=/',
]

const NOTHING_FOUND = 1
const MAX_STDERR_CHARS = 10_000

/**
 * Runs ripgrep over the files of a folder, less the ignored ones, and gives the records of its output as they arrive.
 * Paths are relative to the folder, with "/". A caller that has enough just stops reading, which ends the program.
 */
export async function* runRipgrep(
  executable: string,
  args: readonly string[],
  { cwd, separator, signal }: RipgrepRun,
): AsyncGenerator<string[]> {
  const child = spawn(executable, [...commonArgs, ...(await chooseIgnoreRules(cwd)), ...args], {
    cwd,
    signal,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  const closed = once(child, 'close') as Promise<[exitCode: number | null]>
  // A caller that stops reading does not wait for it.
  closed.catch(() => {})
  let stderr = ''
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    if (stderr.length < MAX_STDERR_CHARS) stderr += text
  })

  try {
    let rest = ''
    for await (const text of child.stdout.setEncoding('utf8') as AsyncIterable<string>) {
      const records = (rest + text).split(separator)
      rest = records.pop() ?? ''
      yield records
    }
    const [exitCode] = await closed
    const isComplete = exitCode === 0 || exitCode === NOTHING_FOUND
    if (!isComplete && !isOnlyAboutSingleFiles(stderr)) throw new RipgrepError(stderr, exitCode)
  } finally {
    child.kill()
  }
}

/** A folder of another user or a faulty line of an ignore file is no reason to withhold everything else. */
function isOnlyAboutSingleFiles(stderr: string): boolean {
  const lines = stderr.split('\n').slice(0, -1)
  return lines.length > 0 && lines.every((line) => /\(os error \d+\)$|: error parsing glob /.test(line))
}

/** Says to a model why a search failed, without a path of this machine. */
export function explainRipgrepFailure(stderr: string, exitCode: number | null): string {
  const message = stderr.trim()
  if (message === '') return `ripgrep exited with code ${exitCode}`
  const lines = message.split('\n')
  if (/regex parse error/i.test(message)) return maskPaths(lines.slice(0, 6).join('\n')).slice(0, 600)
  return maskPaths(lines[0] ?? '').slice(0, 300)
}

function maskPaths(text: string): string {
  return text.replaceAll(/(?:[a-z]:)?[/\\][^\s:'"]+/gi, '<path>')
}
