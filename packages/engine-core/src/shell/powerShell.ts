import { spawnSync } from 'node:child_process'
import { win32 } from 'node:path'
import { executableCandidates, isExecutableFile, readVariable } from '../sandbox/index.ts'

const PROBE_TIMEOUT_MS = 10_000
const PROBE_SCRIPT =
  "Write-Output ('LOOM|' + $PSVersionTable.PSEdition + '|' + $PSVersionTable.PSVersion.Major + '|' + $PSVersionTable.PSVersion.Minor)"

export interface PowerShellSearch {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  isExecutable?: (path: string) => boolean
  isCompatible?: (path: string) => boolean
}

/** Finds a PowerShell that runs commands as models write them. POWERSHELL_EXE names the only one to take, or none. */
export function resolvePowerShellRuntime(search: PowerShellSearch = {}): string | undefined {
  const { platform = process.platform, env = process.env } = search
  const { isExecutable = isExecutableFile, isCompatible = compatiblePowerShell } = search
  const find = (command: string) =>
    executableCandidates(command, platform, env).find((path) => isExecutable(path) && isCompatible(path))

  const chosen = readVariable(env, 'POWERSHELL_EXE')?.trim()
  if (chosen !== undefined) return chosen === '' ? undefined : find(chosen)
  const found = find('pwsh')
  if (found !== undefined || platform !== 'win32') return found

  const programFiles = readVariable(env, 'ProgramFiles')
  const systemRoot = readVariable(env, 'SystemRoot')
  return (
    (programFiles && find(win32.join(programFiles, 'PowerShell', '7', 'pwsh.exe'))) ||
    find('powershell') ||
    (systemRoot && find(win32.join(systemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'))) ||
    undefined
  )
}

const verdicts = new Map<string, boolean>()

/** Whether it starts at all and is of a version that is known to work: 7 and later, or the 5.1 of Windows. */
export function compatiblePowerShell(path: string): boolean {
  let verdict = verdicts.get(path)
  if (verdict === undefined) {
    const { status, stdout } = spawnSync(path, ['-NoProfile', '-NonInteractive', '-Command', PROBE_SCRIPT], {
      encoding: 'utf8',
      timeout: PROBE_TIMEOUT_MS,
      windowsHide: true,
    })
    const [, edition, major = '', minor] = /^LOOM\|(\w+)\|(\d+)\|(\d+)\s*$/m.exec(stdout ?? '') ?? []
    const isKnown = edition === 'Core' ? Number(major) >= 7 : `${major}.${minor}` === '5.1'
    verdict = status === 0 && isKnown
    verdicts.set(path, verdict)
  }
  return verdict
}
