import type { CommandHazard } from '@loomdesk/ipc/areas/approval'
import { QUOTED, type ShellLanguage } from './splitCommand.ts'
import { listStartedCommands } from './startedCommands.ts'

/** What a person must not overlook in a command. It knows the ordinary spellings, and decides nothing. */
export function findHazards(
  commands: readonly string[],
  language: ShellLanguage = process.platform === 'win32' ? 'powershell' : 'posix',
): CommandHazard[] {
  const lines = commands.map((command) => listStartedCommands(command, language).map((text) => text.trim()))
  const hazards: CommandHazard[] = []
  if (lines.flat().some((text) => deletion.test(text))) hazards.push('deletes')
  if (lines.some(runsDownload)) hazards.push('runsDownload')
  return hazards
}

const deletion =
  /^(?:rm|rmdir|unlink|shred|rimraf|del|erase|rd|ri|remove-item|git (?:clean|rm|reset .*--hard)|find .*-delete|rsync .*--delete)(?![\w-])(?!.* --dry-run)/i

/** Takes the simple commands of one line. */
function runsDownload(started: readonly string[]): boolean {
  if (started.some((text) => packageRunner.test(text) || substitution.test(text))) return true
  const downloads = started.filter((text) => download.test(text))
  if (downloads.length === 0) return false
  const files = new Set(downloads.flatMap((text) => text.split(' ').slice(1).map(fileNameOf)))
  return started.some((text) => {
    const [program = '', ...words] = text.split(' ')
    if (program.includes('/') && files.has(fileNameOf(program))) return true
    if (!isRunner.test(program) || words.some((word) => /^-(?:\w*c|-version)$/.test(word))) return false
    const script = words.find((word) => !word.startsWith('-')) ?? ''
    return files.has(fileNameOf(script)) || readsProgram(program, words, script)
  })
}

/** Whether an interpreter without a script runs what it is sent: `curl … | sh`, `bash <(curl …)`. */
function readsProgram(program: string, words: readonly string[], script: string): boolean {
  return isShell.test(program) ? words.includes('-s') || /^[<$]?$/.test(script) : /^-?$/.test(words.join(' '))
}

const downloaders = '(?:curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod)(?![\\w-])'
const shells = '(?:(?:ba|da|z|k|fi)?sh|pwsh|powershell|iex|invoke-expression|eval|source|\\.)'
const interpreters = '(?:python[\\d.]*|node|deno|bun|perl|ruby|php)'

const download = new RegExp(`^${downloaders}`, 'i')
const isShell = new RegExp(`^${shells}$`, 'i')
const isRunner = new RegExp(`^(?:${shells}|${interpreters})$`, 'i')

/** `sh -c "$(curl …)"`, `python3 -c "$(curl …)"`, `iex "$(irm …)"` */
const substitution = new RegExp(
  `^(?:\\$ |(?:${interpreters} -\\w+|iex|invoke-expression) [^\\w$]*\\$${QUOTED})${downloaders}`,
  'i',
)

/** Commands that fetch a package for a single run. */
const packageRunner =
  /^(?:npx (?:-\S+ )*(?:-y|--yes)|(?:pnpm|yarn) dlx|bunx|uvx|pipx run|npm (?:create|init) [^-]|deno run .*https?:)/

function fileNameOf(path: string): string {
  return path.replace(/^.*[/\\]/, '')
}
