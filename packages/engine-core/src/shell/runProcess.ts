import type { ChildProcess, StdioOptions } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, existsSync } from 'node:fs'
import type { Readable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { withTimeout } from '@loomdesk/engine-shared'
import { prepareProcessLaunch, spawnPreparedProcess, type LaunchRequest } from '../sandbox/index.ts'
import { guardProcessGroup, reportToGuard } from './commandGuard.ts'
import { prepareOutputPipe, takeOutputPipe, type OutputPipe } from './outputPipe.ts'
import { endProcessTree, listProcessTree, sendSignal } from './processTree.ts'

/** How long the last output may take to arrive when the process itself has ended. */
const LAST_OUTPUT_MS = 500

/** What ends together with a process may take a moment longer. */
const TOGETHER_MS = 50

export interface ProcessRequest extends Omit<LaunchRequest, 'stdio' | 'detached'> {
  /** What the process reads. Without it, its input is empty. */
  input?: string
  /** Its input has no end, for servers that stop there. */
  keepsInputOpen?: boolean
}

interface OutputSink {
  append(output: string | Buffer): void
}

export interface ProcessOutputs {
  stdout: OutputSink
  /** The same sink as `stdout` when both outputs are to be one text, in the order in which they were written. */
  stderr: OutputSink
}

export interface ProcessEnd {
  exitCode: number | null
  exitSignal: NodeJS.Signals | null
  /** It did not end by itself: the signal was aborted. */
  wasStopped: boolean
  /** It had left others running in the background. */
  leftProcesses: boolean
}

/**
 * Runs a process until it ends or the signal is aborted. Then nothing that it started runs any more, unless it detached
 * itself on purpose. There is nobody to answer it, and it has no terminal to ask for a password.
 */
export async function runProcess(
  request: ProcessRequest,
  { stdout, stderr }: ProcessOutputs,
  signal: AbortSignal,
  onStart?: (pid: number) => void,
): Promise<ProcessEnd> {
  const pipe = stdout === stderr ? await takeOutputPipe((output) => stdout.append(output)) : undefined
  const child = startProcess(request, pipe, signal)
  if (!pipe) collect(child.stdout, stdout)
  if (!pipe) collect(child.stderr, stderr)
  const outputs = pipe ? [pipe.reader] : [child.stdout, child.stderr].filter((stream) => stream !== null)
  const outputEnded = Promise.all(outputs.map(hasClosed))
  const { pid } = child
  if (pid === undefined) throw await explainFailedStart(child, request.cwd)

  const release = guardProcessGroup(pid)
  try {
    onStart?.(pid)
    const exited = once(child, 'exit') as Promise<[number | null, NodeJS.Signals | null]>
    const exit = await Promise.race([exited, aborted(signal)])
    if (!exit) await endProcessTree(pid)
    const isOutputHeld = !(await endsWithin(outputEnded, LAST_OUTPUT_MS))
    if (!exit) return { exitCode: null, exitSignal: null, wasStopped: true, leftProcesses: false }

    const [exitCode, exitSignal] = exit
    const leftProcesses = (isOutputHeld || sendSignal(-pid, 0)) && (await endLeftProcesses(pid))
    return { exitCode, exitSignal, wasStopped: false, leftProcesses }
  } finally {
    release()
    for (const stream of outputs) stream.destroy()
    prepareOutputPipe()
  }
}

function startProcess(
  { input, keepsInputOpen, ...request }: ProcessRequest,
  pipe: OutputPipe | undefined,
  signal: AbortSignal,
): ChildProcess {
  const output = pipe?.writeFd ?? 'pipe'
  try {
    signal.throwIfAborted()
    // A session of its own: it can be ended as a whole, and the terminal of the application is out of its reach.
    const stdio: StdioOptions = [input === undefined && !keepsInputOpen ? 'ignore' : 'pipe', output, output]
    const child = spawnPreparedProcess(reportToGuard(prepareProcessLaunch({ ...request, stdio, detached: true })))
    // The program may end before it has read all of its input.
    if (input !== undefined) child.stdin?.on('error', () => {}).end(input)
    return child
  } catch (error) {
    pipe?.reader.destroy()
    throw error
  } finally {
    // The output ends when nobody can write to it any more.
    if (pipe) closeSync(pipe.writeFd)
  }
}

/** Each stream decodes for itself: a character may arrive in two pieces, with the other stream's output between them. */
function collect(stream: Readable | null, sink: OutputSink): void {
  stream?.setEncoding('utf8').on('data', (output: string) => sink.append(output))
}

function hasClosed(stream: Readable): Promise<unknown> {
  return new Promise((resolve) => {
    stream.on('error', () => {}).once('close', resolve)
  })
}

async function explainFailedStart(child: ChildProcess, cwd: string | undefined): Promise<Error> {
  const [error] = (await once(child, 'error')) as [Error]
  // The system says of a missing folder that the program does not exist.
  if (cwd === undefined || existsSync(cwd)) return error
  return new Error(`The working folder does not exist: ${cwd}`, { cause: error })
}

function aborted(signal: AbortSignal): Promise<undefined> {
  return new Promise((resolve) => {
    signal.addEventListener('abort', () => resolve(undefined), { once: true })
  })
}

function endsWithin(work: Promise<unknown>, timeoutMs: number): Promise<boolean> {
  return withTimeout(work, timeoutMs, '').then(
    () => true,
    () => false,
  )
}

async function endLeftProcesses(pid: number): Promise<boolean> {
  await delay(TOGETHER_MS)
  if (listProcessTree(pid).length === 0) return false
  await endProcessTree(pid)
  return true
}
