import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { type ModelRequest, startModelServer } from '../../../test/support/modelServer/index.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openSessions, type OpenSessions, type RunOptions } from './openSessions.fixture.ts'

/** A data directory with a pretend provider, an empty project and the provider's server, for one test. */
export async function prepareWorld(model?: Parameters<typeof startModelServer>[0]) {
  const server = await startModelServer(model)
  const account = { id: 'account', type: 'openai-compatible', name: 'Pretend', baseUrl: server.url } as const
  const base = openTestBase({ settings: { 'profiles.seeded': true, providers: [{ ...account, ...MODELS }] } })
  const { root, dataDir } = base
  const project = join(root, 'project')
  mkdirSync(project)
  const runs = new Set<OpenSessions>()
  onTestFinished(async () => {
    for (const run of runs) await run.close()
    await server.close()
  })

  /** Opens one run of the application. Several at a time are like several processes. */
  async function start(options?: RunOptions): Promise<OpenSessions> {
    const run = await openSessions(dataDir, options)
    runs.add(run)
    return run
  }

  async function restart(run: OpenSessions, options?: RunOptions): Promise<OpenSessions> {
    runs.delete(run)
    await run.close()
    return start(options)
  }

  return {
    root,
    dataDir,
    project,
    /** The provider, as a person enters it. */
    account,
    server: {
      ...server,
      /** The requests without those for the list of models, which come at any time. */
      get requests(): ModelRequest[] {
        return server.requests.filter(({ path }) => path !== '/v1/models')
      },
    },
    start,
    restart,
  }
}

const models = ['pretend-large', 'pretend-small']
const ofEach = <Value>(value: Value) => Object.fromEntries(models.map((modelId) => [modelId, value]))

const MODELS = {
  models,
  modelPricing: ofEach({ pricing: { input: 1, output: 1 } }),
  modelEffortScales: ofEach('low-high'),
  modelVision: ofEach('yes'),
}
