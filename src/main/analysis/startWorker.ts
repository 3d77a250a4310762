import { fork } from 'node:child_process'
import { getUserEnvironment } from '@loomdesk/engine-core/sandbox'
import { endProcessTree } from '@loomdesk/engine-core/shell'
import { locateProgram } from '@loomdesk/engine-shared'
import type { AnalysisRequest, AnalysisResponse } from './analysisProtocol.ts'

/** A process that answers one request after the other. */
export interface AnalysisWorker {
  send(request: AnalysisRequest): void
  onAnswer(listener: (response: AnalysisResponse) => void): void
  /** Tells the reason of its end, also when it never started. */
  onEnd(listener: (error: Error) => void): void
  /** Whether this process stays alive for the worker. */
  keepAlive(isNeeded: boolean): void
  /** Ends the worker at once, whatever it is doing. */
  terminate(): void
}

export function startWorker(): AnalysisWorker {
  const child = fork(locateProgram('typescript', import.meta.url), {
    // A group of its own, so that the compiler which it starts ends with it. Windows finds it without one.
    detached: process.platform !== 'win32',
    windowsHide: true,
    // The compiler would rather use memory than time, and it has not much to do here.
    env: { ...getUserEnvironment(), GOGC: '50' },
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  return {
    send: (request) => void child.send(request, () => {}),
    onAnswer: (listener) => void child.on('message', listener),
    onEnd(listener) {
      child.on('error', listener)
      child.on('exit', (code, signal) =>
        listener(new Error(`The analysis has ended with ${signal ?? `code ${code}`}.`)),
      )
    },
    keepAlive(isNeeded) {
      const method = isNeeded ? 'ref' : 'unref'
      child[method]()
      child.channel?.[method]()
    },
    terminate() {
      if (child.pid !== undefined) void endProcessTree(child.pid, 0)
    },
  }
}
