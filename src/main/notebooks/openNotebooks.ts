/*
 * Adds a `notebook` tool executor to the config it is handed, and imports the code behind it only
 * when an agent first calls it. The config's other executors stay as they are, and later calls
 * reuse what the first one opened.
 */
import type { ApprovalGate } from '../approvals/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import type { createNotebookExecutor } from './notebookExecutor.ts'

interface Needs {
  dataDir: string
  approvals: Pick<ApprovalGate, 'buildSessionScope'>
}

/** Opens what lets agents read and edit Jupyter notebooks cell by cell. */
export function openNotebooks({ dataDir, approvals }: Needs) {
  // Holds the promise, which is set before anything is awaited, so calls that arrive during the
  // import share one executor.
  let executor: Promise<ReturnType<typeof createNotebookExecutor>> | undefined
  const open = async () => {
    const module = await import('./notebookExecutor.ts')
    return module.createNotebookExecutor({
      dataDir,
      getScope: (sessionId) => approvals.buildSessionScope(sessionId),
    })
  }
  const sessionModule: SessionModule = {
    extendConfig: (_, config) => ({
      ...config,
      toolExecutors: {
        ...config.toolExecutors,
        async notebook(...call) {
          const execute = await (executor ??= open())
          return execute(...call)
        },
      },
    }),
  }
  return { sessionModule }
}
