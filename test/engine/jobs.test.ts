/*
 * Starts a shell job from an agent's turn, shuts down everything that started it, and then learns
 * of the job's end through a second service. Both services are opened on the same data folder and
 * share no object, so what the second one knows comes from disk. The order matters: the job is
 * held back until the core and the first service are closed.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { TarvoCore } from '@loomdesk/engine-core'
import {
  BackgroundJobDispatcher,
  BackgroundJobService,
  type CompletionEvent,
  createJobExecutors,
} from '@loomdesk/engine-core/jobs'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { startModelServer } from '../support/modelServer/index.ts'

test('the agents of any program have jobs that outlive it, and the program hears once how each has ended', async () => {
  const folder = useFolder()
  const dataDir = join(folder, 'data')
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // The loop ends only when a file named go exists in the job's folder, so the job is surely still
  // running while its starters are closed.
  const build = { name: 'Build', command: 'until [ -e go ]; do sleep 0.02; done; echo built' }
  server.play([[{ call: 'background_job', input: build }], 'It runs.'])
  const open = () => {
    const jobs = new BackgroundJobService({ dataDir, getFolder: () => folder })
    onTestFinished(() => jobs.close())
    return jobs
  }

  const jobs = open()
  const core = await TarvoCore.create({ dataDir, capabilities: { toolExecutors: createJobExecutors({ jobs }) } })
  const connection = { providerId: 'openai-compatible', apiKey: 'sk-pretend', baseUrl: server.url }
  const config = { ...connection, sessionId: 'chat', cwd: folder, modelId: 'pretend-large' }
  const { result } = await core.start({ config, prompt: 'Build it.' })
  expect(result?.text).toBe('It runs.')
  await core.dispose()
  jobs.close()
  writeFileSync(join(folder, 'go'), '')

  const later = open()
  await later.reconcile()
  const [job] = later.list('chat')
  await later.waitForSession(job?.jobId ?? '', 'chat', 60_000)
  const ends: CompletionEvent[] = []
  const dispatcher = new BackgroundJobDispatcher({ store: later.store, deliver: (event) => void ends.push(event) })
  dispatcher.drain()
  // A second drain must deliver nothing: the array match below also checks the length, so a
  // repeated event would fail it.
  dispatcher.drain()
  expect(ends.map(({ payload }) => JSON.parse(payload) as object)).toMatchObject([
    { name: 'Build', status: 'passed', stdoutTail: 'built\n' },
  ])
})
