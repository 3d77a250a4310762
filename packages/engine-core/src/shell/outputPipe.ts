import { execFile } from 'node:child_process'
import { closeSync, constants, openSync } from 'node:fs'
import { Socket } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { withTemporaryFolder } from '@loomdesk/engine-shared/storage'

const runFile = promisify(execFile)

interface PipeEnds {
  readFd: number
  writeFd: number
}

let prepared: Promise<PipeEnds | undefined> | undefined

/** As much as such a pipe holds. */
const READ_BYTES = 64 * 1024

/** Hand `writeFd` to a process, and close it here once that has started. */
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

/** Opens the pipe for the next command ahead of time. */
export function prepareOutputPipe(): void {
  prepared ??= openPipe()
}

async function openPipe(): Promise<PipeEnds | undefined> {
  if (process.platform === 'win32') return undefined
  let readFd: number | undefined
  try {
    return await withTemporaryFolder(async (folder) => {
      const path = join(folder, 'pipe')
      await runFile('mkfifo', [path])
      readFd = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK)
      return { readFd, writeFd: openSync(path, constants.O_WRONLY) }
    })
  } catch {
    // A full disk, for one. Commands must run then too, if only to make room.
    if (readFd !== undefined) closeSync(readFd)
    return undefined
  }
}
