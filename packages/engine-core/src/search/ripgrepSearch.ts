import { formatError } from '@loomdesk/engine-shared'
import { explainRipgrepFailure, RipgrepError, runRipgrep } from '../ripgrep/index.ts'
import { excerptLine, type SearchMatch } from './searchReport.ts'

/** What ripgrep's own engine refuses: look-around and back-references. */
const needsPcre = /\(\?<?[=!]|\\[1-9]/

/** Lines are cut to this by ripgrep itself, so that a bundled program of many megabytes is never held in memory. */
const MAX_LINE_CHARS = 20_000

/** Searches a folder and gives the matching lines file by file, in no particular order of files. */
export async function* searchWithRipgrep(
  executable: string,
  query: string,
  cwd: string,
  signal?: AbortSignal,
): AsyncGenerator<SearchMatch> {
  const args = [
    '--no-heading',
    '--line-number',
    '--column',
    '--color=never',
    `--max-columns=${MAX_LINE_CHARS}`,
    '--max-columns-preview',
    ...(needsPcre.test(query) ? ['--pcre2'] : []),
    ...(/\n|\\n/.test(query) ? ['--multiline'] : []),
    // Without it a query such as "--pre=program" would be an option.
    '-e',
    query,
  ]
  try {
    for await (const lines of runRipgrep(executable, args, { cwd, separator: '\n', signal })) {
      for (const line of lines) {
        const [, path, lineNumber, column, text] = /^([^\0]+)\0(\d+):(\d+):(.*)$/s.exec(line) ?? []
        // Remarks on binary files have another form.
        if (path === undefined || text === undefined) continue
        // Ripgrep counts bytes from 1.
        const matchStart = Buffer.from(text).toString('utf8', 0, Number(column) - 1).length
        yield { path, line: Number(lineNumber), text: excerptLine(text, matchStart) }
      }
    }
  } catch (error) {
    if (signal?.aborted) throw error
    const { stderr, exitCode } = error instanceof RipgrepError ? error : { stderr: formatError(error), exitCode: null }
    throw new Error(explainRipgrepFailure(stderr, exitCode), { cause: error })
  }
}
