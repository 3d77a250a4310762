import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startModelServer } from '../../../test/support/modelServer/index.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openSessions, type OpenSessions, type OpenSessionsOptions } from './openSessions.fixture.ts'

/** An empty data directory, an empty project and a pretend model server, for one test. */
export async function prepareWorld(model?: Parameters<typeof startModelServer>[0]) {
  const base = openTestBase()
  const { root, dataDir } = base
  const project = join(root, 'project')
  mkdirSync(project)
  const server = await startModelServer(model)
  const runs = new Set<OpenSessions>()
  onTestFinished(async () => {
    for (const run of runs) await run.close()
    await server.close()
  })

  /** Opens one run of the application. Several at a time are like several processes. */
  async function start(services?: OpenSessionsOptions['services']): Promise<OpenSessions> {
    const run = await openSessions({ dataDir, modelUrl: server.url, services })
    runs.add(run)
    return run
  }

  async function restart(run: OpenSessions, services?: OpenSessionsOptions['services']): Promise<OpenSessions> {
    runs.delete(run)
    await run.close()
    return start(services)
  }

  return { base, root, dataDir, project, server, start, restart }
}
