import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, existsSync, lstatSync, mkdirSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { lockFile } from './fileLock.ts'

const LOCK = 'instance.lock'

type LaunchListener = (launchArguments: readonly string[]) => Promise<void>

/** The right to be the one application that runs on a folder. It ends with the process, however that ends. */
export interface Instance {
  /**
   * Called with the launch arguments of every later launch, also of those that came before this call. One that the listener
   * rejects waits until the right is released.
   */
  onLaunch(listener: LaunchListener): void
  /** Takes no more launches. Those that come now wait, and start anew once the right is released. */
  retire(): void
  release(): void
}

/**
 * Becomes the one instance, or hands the launch arguments to the one that runs and answers nothing. An application that is
 * closing takes no more launches, and needs a moment to end.
 */
export async function becomeInstance(
  folder: string,
  launchArguments: readonly string[],
  { giveUpAfterMs = 30_000 } = {},
): Promise<Instance | undefined> {
  const address = socketAddress(folder)
  const deadline = Date.now() + giveUpAfterMs
  for (let left = giveUpAfterMs; left > 0; left = deadline - Date.now()) {
    const lock = lockFile(join(folder, LOCK))
    if (lock) return await listen(address, lock)
    if (await handOver(address, launchArguments, left)) return undefined
    await sleep(50)
  }
  throw new Error('The application is already running, but it does not answer.')
}

/** Whether an application runs on the folder. */
export function hasInstance(folder: string): boolean {
  if (!existsSync(join(folder, LOCK))) return false
  const lock = lockFile(join(folder, LOCK))
  lock?.close()
  return lock === undefined
}

/** A named pipe on Windows, elsewhere a socket in a folder that only the person can enter. */
function socketAddress(folder: string): string {
  const name = `loomdesk-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const address = join(folder, 'instance', 'socket')
  // Systems allow about 100 bytes for the path of a socket.
  return Buffer.byteLength(address) <= 100 ? privately(address) : privately(join(tmpdir(), name, 'socket'))
}

function privately(address: string): string {
  const folder = dirname(address)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const { uid } = lstatSync(folder)
  if (uid !== process.getuid?.()) throw new Error(`${folder} belongs to somebody else.`)
  chmodSync(folder, 0o700)
  return address
}

async function listen(address: string, lock: { close(): void }): Promise<Instance> {
  const early: string[][] = []
  let listener: LaunchListener = async (launchArguments) => void early.push([...launchArguments])
  const server = createServer({ allowHalfOpen: true }, async (socket) => {
    socket.on('error', () => {})
    // Read to its end, a socket would be destroyed before it could answer.
    const launch = await text(socket.iterator({ destroyOnReturn: false })).then(parseLaunch, () => undefined)
    const isTaken =
      launch !== undefined &&
      (await listener(launch).then(
        () => true,
        () => false,
      ))
    socket.end(isTaken ? 'taken' : '')
  })
  // With the lock held, the socket is a leftover of an earlier instance.
  if (process.platform !== 'win32') rmSync(address, { force: true })
  await once(server.listen(address), 'listening')
  server.unref()
  return {
    onLaunch(next) {
      listener = next
      // The instances that sent these have been told that their arguments are taken care of.
      for (const launchArguments of early.splice(0)) next(launchArguments).catch(() => {})
    },
    retire: () => void server.close(),
    release: () => lock.close(),
  }
}

/** Answers nothing for a launch that broke off in the middle: it was never there. */
function parseLaunch(message: string): string[] | undefined {
  try {
    return JSON.parse(message) as string[]
  } catch {
    return undefined
  }
}

async function handOver(address: string, launchArguments: readonly string[], waitMs: number): Promise<boolean> {
  const socket = connect(address)
  // An application that hangs still gets connections from the system.
  socket.setTimeout(waitMs, () => socket.destroy())
  try {
    await once(socket, 'connect')
    socket.end(JSON.stringify(launchArguments))
    return (await text(socket)) === 'taken'
  } catch {
    // The other instance has not begun to listen, or is closing.
    return false
  }
}
