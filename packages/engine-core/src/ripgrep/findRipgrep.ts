import { execFile } from 'node:child_process'
import { createRequire } from 'node:module'
import { promisify } from 'node:util'
import type * as ripgrepPackage from '@vscode/ripgrep'

const PROBE_TIMEOUT_MS = 1000

const require = createRequire(import.meta.url)

let bundledPath: string | null | undefined
const verdicts = new Map<string, boolean>()

/** The program that every search and file listing runs: the configured one, else the one that comes with the application. */
export async function findRipgrep(configuredPath?: string): Promise<string | undefined> {
  for (const executable of [configuredPath, resolveBundledRipgrepPath()]) {
    if (executable && (await checkRipgrepAvailable(executable))) return executable
  }
  return undefined
}

function resolveBundledRipgrepPath(): string | undefined {
  if (bundledPath === undefined) {
    try {
      bundledPath = (require('@vscode/ripgrep') as typeof ripgrepPackage).rgPath
    } catch {
      // No ripgrep is bundled for this platform.
      bundledPath = null
    }
  }
  return bundledPath ?? undefined
}

/** Whether the program starts. The answer is kept, except that of a machine too busy to give one. */
async function checkRipgrepAvailable(executable: string): Promise<boolean> {
  const known = verdicts.get(executable)
  if (known !== undefined) return known
  try {
    await promisify(execFile)(executable, ['--version'], { timeout: PROBE_TIMEOUT_MS, windowsHide: true })
    verdicts.set(executable, true)
    return true
  } catch (error) {
    const timedOut = error instanceof Error && 'killed' in error && error.killed === true
    if (!timedOut) verdicts.set(executable, false)
    return false
  }
}
