import { fork } from 'node:child_process'
import { endProcessTree, getUserEnvironment } from '@loomdesk/engine-core'
import { locateProgram } from '@loomdesk/engine-shared'
import type { AnalysisRequest, AnalysisResponse } from './analysisProtocol.ts'

/** A process that answers one request after the other. */
export interface AnalysisWorker {
  send(request: AnalysisRequest): void
  onAnswer(listener: (response: AnalysisResponse) => void): void
  /** With the reason, also when it never started. */
  onEnd(listener: (error: Error) => void): void
  /** Ends it at once, whatever it is doing. */
  terminate(): void
}

export function startWorker(): AnalysisWorker {
  const child = fork(locateProgram('typescript', import.meta.url), {
    // A group of its own, so that the compiler which it starts ends with it.
    detached: true,
    // The compiler would rather use memory than time, and it has not much to do here.
    env: { ...getUserEnvironment(), GOGC: '50' },
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  // It must not keep an application open that is about to end.
  child.unref()
  child.channel?.unref()
  return {
    send: (request) => void child.send(request, () => {}),
    onAnswer: (listener) => void child.on('message', listener),
    onEnd(listener) {
      child.on('error', listener)
      child.on('exit', (code, signal) =>
        listener(new Error(`The analysis has ended with ${signal ?? `code ${code}`}.`)),
      )
    },
    terminate() {
      if (child.pid !== undefined) void endProcessTree(child.pid, 0)
    },
  }
}
