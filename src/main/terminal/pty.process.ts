// A program of its own for each terminal. What the main process starts inherits the terminals that it holds, and the
// commands of an agent could type into a person's shell.

import { basename } from 'node:path'
import { spawn, type IPty } from '@lydell/node-pty'
import { PacedOutput } from './pacedOutput.ts'

export interface PtyStart {
  command: string
  args: string[]
  cwd: string
  cols: number
  rows: number
  encoding: 'utf8'
}

export type PtyRequest =
  /** Starts the program with the environment of this process. */
  | ['start', PtyStart]
  | ['write', data: string]
  | ['resize', cols: number, rows: number]
  /** The page has drawn all that it got. The first time, it says that it listens. */
  | ['proceed']
  /** The page is gone. The next one says `proceed`. */
  | ['release']
  | ['hangUp']

export type PtyReport =
  | ['ready']
  | ['started', pid: number]
  | ['failed', reason: string]
  | ['data', data: string]
  | ['program', name: string]
  | ['ended', exitCode: number]
  /** The last report: all output was sent. */
  | ['done']

// Programs of a script come and go faster than a person could read their names.
const namingDelayMs = 150

let pty: IPty
let output: PacedOutput
let hasEnded = false
let shownName = ''
let naming: NodeJS.Timeout | undefined
let hasPage = false
/** Resolves once a page listens. */
let claimed = Promise.withResolvers<void>()

// The main process is gone, and the terminal closes with this one.
process.on('disconnect', () => process.exit())
process.on('message', (request: PtyRequest) => {
  if (request[0] === 'start') start(request[1])
  else if (request[0] === 'proceed') proceed()
  else if (request[0] === 'release') release()
  else if (!hasEnded) pass(request)
})
report('ready')

function report(...message: PtyReport): void {
  process.send!(message)
}

function start({ command, args, ...options }: PtyStart): void {
  try {
    pty = spawn(command, args, { ...options, env: { ...process.env } })
  } catch (error) {
    report('failed', error instanceof Error ? error.message : String(error))
    return
  }
  report('started', pty.pid)
  output = new PacedOutput({
    send: (data) => report('data', data),
    pause: () => pty.pause(),
    resume: () => pty.resume(),
  })
  pty.onData((data) => output.push(data))
  pty.onExit(({ exitCode }) => void end(exitCode))
  void followName()
}

function proceed(): void {
  hasPage = true
  claimed.resolve()
  output.proceed()
}

function release(): void {
  if (!hasPage) return
  hasPage = false
  output.release()
  claimed = Promise.withResolvers()
}

function pass(request: PtyRequest): void {
  if (request[0] === 'write') pty.write(request[1])
  else if (request[0] === 'hangUp') pty.kill()
  else if (request[0] === 'resize') {
    try {
      pty.resize(request[1], request[2])
    } catch {
      // The program has just ended.
    }
  }
}

async function end(exitCode: number): Promise<void> {
  hasEnded = true
  report('ended', exitCode)
  await claimed.promise
  output.end(`\r\n\u001B[90m[process exited ${exitCode}]\u001B[0m\r\n`)
  process.send!(['done'] satisfies PtyReport, () => process.exit())
}

async function followName(): Promise<void> {
  await claimed.promise
  showName()
  pty.onData(() => (naming ??= setTimeout(showName, namingDelayMs)))
}

function showName(): void {
  naming = undefined
  if (hasEnded) return
  // Some programs write their arguments into their name, others are named by their path.
  const [command = '', ...rest] = pty.process.split(' ')
  const name = [basename(command).replace(/^-/, ''), ...rest].join(' ')
  if (name !== shownName) report('program', name)
  shownName = name
}
