import { execFile } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { writeFileAtomic } from '@loomdesk/engine-shared/storage'

const FILE_NAME = 'distinct-id'

/**
 * The id under which an installation reports. It tells nobody which machine it is. Without an explicit one and without an
 * identifier of the machine, the folder of the sessions keeps one.
 */
export async function resolveCoreDistinctId(
  explicitDistinctId: string | undefined,
  sessionsDir: string | undefined,
  readMachineId = readMachineIdentifier,
): Promise<string> {
  const explicit = explicitDistinctId?.trim()
  if (explicit) return explicit
  const machineId = (await readMachineId().catch(() => '')).trim()
  return machineId ? digest(machineId) : resolveGeneratedId(sessionsDir)
}

async function resolveGeneratedId(sessionsDir: string | undefined): Promise<string> {
  const path = sessionsDir && join(sessionsDir, FILE_NAME)
  const saved = path ? (await readFile(path, 'utf8').catch(() => '')).trim() : ''
  if (saved) return saved
  // 16 bytes are 22 characters, of which the last holds two bits.
  const id = `tv-${randomBytes(16).toString('base64url').slice(0, 21)}`
  try {
    if (path) writeFileAtomic(path, id)
  } catch {
    // The next start reports under another id.
  }
  return id
}

function digest(machineId: string): string {
  return createHash('sha256').update(`loomdesk:${machineId}`).digest('hex')
}

const run = promisify(execFile)

/** Answers nothing where the system has none. */
async function readMachineIdentifier(): Promise<string> {
  if (process.platform === 'darwin') {
    const { stdout } = await run('/usr/sbin/ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice'])
    return /"IOPlatformUUID" = "([^"]+)"/.exec(stdout)?.[1] ?? ''
  }
  if (process.platform === 'win32') {
    const program = join(process.env.SystemRoot ?? String.raw`C:\Windows`, 'System32', 'reg.exe')
    const key = String.raw`HKLM\SOFTWARE\Microsoft\Cryptography`
    const { stdout } = await run(program, ['query', key, '/v', 'MachineGuid'], { windowsHide: true })
    return /MachineGuid\s+REG_SZ\s+(\S+)/.exec(stdout)?.[1] ?? ''
  }
  return readFile('/etc/machine-id', 'utf8')
}
