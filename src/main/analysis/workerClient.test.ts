/*
 * Drives WorkerClient without real processes: FakeWorker records what it is sent and lets a test
 * answer or end it by hand, while fake timers bring on the timeout and the rest. The list of
 * workers that open() returns shows how many were started and in which order. The last test puts
 * workers that answer by themselves behind LanguageService and looks at which folders keep theirs.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AnalysisInput, AnalysisRequest, AnalysisResponse } from './analysisProtocol.ts'
import { LanguageService } from './languageService.ts'
import type { AnalysisWorker } from './startWorker.ts'
import { WorkerClient } from './workerClient.ts'

class FakeWorker implements AnalysisWorker {
  readonly requests: AnalysisRequest[] = []
  readonly terminate = vi.fn<() => void>()
  readonly keepAlive = vi.fn<(isNeeded: boolean) => void>()
  /**
   * The client sets both listeners while it starts a worker, so a test can call them only after a
   * request has started one.
   */
  answer!: (response: AnalysisResponse) => void
  end!: (error: Error) => void

  send(request: AnalysisRequest): void {
    this.requests.push(request)
  }

  onAnswer(listener: (response: AnalysisResponse) => void): void {
    this.answer = listener
  }

  onEnd(listener: (error: Error) => void): void {
    this.end = listener
  }

  /** Answers the last request with its own path. */
  finish(): void {
    const { id, input } = this.requests.at(-1)!
    this.answer({ id, ok: true, result: [{ severity: 'error', code: 1, message: input.path }] })
  }
}

function open() {
  vi.useFakeTimers()
  const workers: FakeWorker[] = []
  const createWorker = () => {
    workers.push(new FakeWorker())
    return workers.at(-1)!
  }
  const client = new WorkerClient({ cwd: '/w', createWorker, timeoutMs: 1000, restMs: 5000 })
  const ask = (path: string, signal?: AbortSignal) =>
    client.execute({ operation: 'errors', path } satisfies AnalysisInput, signal)
  return { client, workers, ask }
}

test('one request after the other goes to one worker, which ends after a rest', async () => {
  const { client, workers, ask } = open()
  const answers = [ask('a'), ask('b')]
  expect(workers[0]?.requests).toHaveLength(1)
  workers[0]?.finish()
  expect(await answers[0]).toMatchObject([{ message: 'a' }])
  // Ids count from 1, and finishing "a" has sent "b" at once, so "b" carries id 2. An answer with
  // another id would be ignored.
  workers[0]?.answer({ id: 2, ok: false, error: 'Not found.' })
  await expect(answers[1]).rejects.toThrow('Not found.')

  expect(workers[0]?.keepAlive).toHaveBeenLastCalledWith(false)
  // The rest began when the queue ran empty, so after 4999 of 5000 ms the worker is still there.
  vi.advanceTimersByTime(4999)
  expect(client.state).toBe('ready')
  vi.advanceTimersByTime(1)
  expect([client.state, workers[0]?.terminate.mock.calls.length]).toEqual(['off', 1])
  void ask('c')
  expect([client.state, workers.length]).toEqual(['working', 2])
})

test('a request that is stopped or takes too long ends its worker, and the next one gets another', async () => {
  const { workers, ask } = open()
  const [stop, stopWaiting] = [new AbortController(), new AbortController()]
  const active = ask('active', stop.signal)
  const waiting = ask('waiting', stopWaiting.signal)
  const stuck = ask('stuck')
  const last = ask('last')
  stopWaiting.abort()
  await expect(waiting).rejects.toThrow('cancelled')
  expect(workers[0]?.terminate).not.toHaveBeenCalled()
  stop.abort()
  await expect(active).rejects.toThrow('cancelled')
  // Both come from a worker that the client has already let go, so neither may touch "stuck",
  // which now runs in the second one.
  workers[0]?.end(new Error('Killed.'))
  workers[0]?.finish()
  expect(workers.map(({ terminate, requests }) => [terminate.mock.calls.length, requests[0]?.input.path])).toEqual([
    [1, 'active'],
    [0, 'stuck'],
  ])

  vi.advanceTimersByTime(1000)
  await expect(stuck).rejects.toThrow('timed out')
  // The timeout has already moved "last" to a third worker. Nothing waits behind it, so its end
  // starts no fourth.
  workers[2]?.end(new Error('The analysis has ended with SIGKILL.'))
  await expect(last).rejects.toThrow('SIGKILL')
  expect(workers).toHaveLength(3)
})

test('once it is disposed of, nothing is answered and nothing starts', async () => {
  const { client, workers, ask } = open()
  const answers = [ask('a'), ask('b')]
  client.dispose()
  for (const answer of [...answers, ask('c')]) await expect(answer).rejects.toThrow('disposed')
  expect(workers.map(({ terminate }) => terminate.mock.calls.length)).toEqual([1])
})

test('so many compilers rest at once, and those that were used last stay', async () => {
  const language = new LanguageService({
    createWorker() {
      const worker = new FakeWorker()
      worker.send = (request) => {
        worker.requests.push(request)
        // Answers after send has returned. Within send, the answer would start the rest timer
        // before WorkerClient sets the timeout, which would then take its place.
        queueMicrotask(() => worker.finish())
      }
      return worker
    },
    mostResting: 2,
  })
  onTestFinished(() => language.dispose())
  // The second use of "/a" makes "/b" the one unused for longest, so "/b" gives way to "/c".
  for (const folder of ['/a', '/b', '/a', '/c']) await language.findErrors(folder, `${folder}/x.ts`)
  expect(['/a', '/b', '/c'].map((folder) => language.getStatus(folder).state)).toEqual(['ready', 'off', 'ready'])
})
