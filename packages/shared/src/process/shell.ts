import { existsSync } from 'node:fs'
import { isAbsolute, win32 } from 'node:path'

/** The shells that read a command line as models write it. */
const POSIX_SHELLS = ['sh', 'bash', 'zsh', 'dash', 'ksh']

/** The arguments with which a shell runs one command line and ends with its exit code. */
export function getShellArgs(shell: string, command: string): string[] {
  if (isPowerShellShell(shell)) return ['-NoProfile', '-NonInteractive', '-Command', wrapForPowerShell(command)]
  if (normalizeShellName(shell) === 'cmd') return ['/d', '/s', '/c', command]
  return ['-c', command]
}

/**
 * The person's own shell, so that commands behave as in their terminal. Other shells, such as fish, have a language of
 * their own. Windows needs PowerShell, which has to be looked for.
 */
export function getDefaultShell(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string {
  if (platform === 'win32') return 'powershell.exe'
  const own = env.SHELL
  if (own && isAbsolute(own) && POSIX_SHELLS.includes(normalizeShellName(own)) && existsSync(own)) return own
  return existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh'
}

function isPowerShellShell(shell: string): boolean {
  return ['powershell', 'pwsh'].includes(normalizeShellName(shell))
}

/** The program's name without folder and ending. A path may be of another platform than this one. */
function normalizeShellName(shell: string): string {
  return win32
    .basename(shell.trim())
    .toLowerCase()
    .replace(/\.exe$/, '')
}

/**
 * PowerShell by itself writes in the console's old encoding and answers 0 after a failed command. The line feed keeps a
 * comment at the command's end from hiding the bracket behind it.
 */
function wrapForPowerShell(command: string): string {
  return [
    '$loomUtf8 = [System.Text.UTF8Encoding]::new($false); ',
    '[Console]::InputEncoding = $loomUtf8; [Console]::OutputEncoding = $loomUtf8; $OutputEncoding = $loomUtf8; ',
    '$global:__loomShellSucceeded = $false; $global:__loomShellExitCode = $null; ',
    `& { try { ${command}\n`,
    '} finally { $global:__loomShellSucceeded = $?; $global:__loomShellExitCode = $LASTEXITCODE } } | Out-Default; ',
    'if ($global:__loomShellSucceeded) { exit 0 }; ',
    'if ($global:__loomShellExitCode -is [int]) { exit $global:__loomShellExitCode }; exit 1',
  ].join('')
}
