import { execFile } from 'node:child_process'
import { closeSync, constants, openSync } from 'node:fs'
import { mkdtemp, readdir, rm, stat } from 'node:fs/promises'
import { Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

const runFile = promisify(execFile)

interface PipeEnds {
  readFd: number
  writeFd: number
}

const FOLDER_PREFIX = 'loomdesk-output-'
/** A pipe has its folder for some milliseconds. */
const OLD_FOLDER_MS = 60_000

let leftoversRemoved: Promise<void> | undefined
let prepared: Promise<PipeEnds | undefined> | undefined

/** As much as such a pipe holds. */
const READ_BYTES = 64 * 1024

/** For a process, which keeps the end that it writes to. */
export interface OutputPipe {
  reader: Socket
  writeFd: number
}

/**
 * One pipe for both outputs of a process, as a terminal has. Node.js gives a process two sockets: what it writes to
 * them arrives out of order, and scripts cannot open /dev/stderr. Answers nothing where the system has no such pipes.
 *
 * What `onOutput` gets is good for the length of the call: new memory for each piece would take longer than the reading.
 */
export async function takeOutputPipe(onOutput: (output: Buffer) => void): Promise<OutputPipe | undefined> {
  const taken = prepared ?? openPipe()
  prepared = undefined
  const ends = await taken
  if (!ends) return undefined
  const buffer = Buffer.allocUnsafeSlow(READ_BYTES)
  const callback = (size: number) => {
    onOutput(buffer.subarray(0, size))
    return true
  }
  const reader = new Socket({ fd: ends.readFd, readable: true, writable: false, onread: { buffer, callback } })
  return { reader: reader.resume(), writeFd: ends.writeFd }
}

/** Spares the next command the wait. */
export function prepareOutputPipe(): void {
  prepared ??= openPipe()
}

async function openPipe(): Promise<PipeEnds | undefined> {
  if (process.platform === 'win32') return undefined
  leftoversRemoved ??= removeLeftovers().catch(() => {})
  let folder: string | undefined
  let readFd: number | undefined
  try {
    folder = await mkdtemp(join(tmpdir(), FOLDER_PREFIX))
    const path = join(folder, 'pipe')
    await runFile('mkfifo', [path])
    readFd = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK)
    return { readFd, writeFd: openSync(path, constants.O_WRONLY) }
  } catch {
    // A full disk, for one. Commands must run then too, if only to make room.
    if (readFd !== undefined) closeSync(readFd)
    return undefined
  } finally {
    if (folder !== undefined) await rm(folder, { recursive: true, force: true })
  }
}

/** Removes the folders of processes that were killed while they opened a pipe. */
async function removeLeftovers(): Promise<void> {
  const names = (await readdir(tmpdir())).filter((name) => name.startsWith(FOLDER_PREFIX))
  for (const folder of names.map((name) => join(tmpdir(), name))) {
    // It may be gone by now, or belong to somebody else.
    const made = await stat(folder).catch(() => undefined)
    if (made && Date.now() - made.mtimeMs > OLD_FOLDER_MS) await rm(folder, { recursive: true }).catch(() => {})
  }
}
