/*
 * Offers agents a tool that starts a saved workflow by its id. It looks the version up in the
 * store, hands it to the runner together with the root session, and returns the run's id without
 * waiting for the steps.
 */
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { createTool, findRootSession } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { WorkflowRunner } from './workflowRunner.ts'
import type { WorkflowStore } from './workflowStore.ts'

/** The tool with which an agent has the user's workflows worked off in its own session. */
export function createWorkflowTools(runner: WorkflowRunner, workflows: WorkflowStore): SessionToolFamily {
  const run = createTool({
    name: 'workflow_run',
    description:
      'Start one of the workflows that the user has saved, in this conversation. Its first step begins when your turn is over, so end it then. An unknown id is answered with those that there are.',
    inputSchema: z.object({
      workflowId: z.string().trim().min(1),
      version: z.int().min(1).optional().describe('The newest when absent.'),
    }),
    declaration: { owner: 'application', effects: [], asks: 'itself' },
    maxRetries: 0,
    async execute({ workflowId, version }, context) {
      const rows = workflows.list()
      // Without a version the first match is the newest, because the store lists each workflow's
      // versions in descending order.
      const found = rows.find((row) => row.id === workflowId && (version === undefined || row.version === version))
      if (!found) {
        // The agent gets the choices in the error itself, so it can call again with an id that
        // exists.
        const known = rows.map((row) => `${row.id} (version ${row.version}): ${row.name}`)
        throw new Error(
          `There is no such workflow. ${known.length > 0 ? `There are:\n${known.join('\n')}` : ''}`.trim(),
        )
      }
      const sessionId = findRootSession(context.sessionId)
      // Passes the version that was found, so a run started without one is still tied to a
      // definite version.
      const { runId } = runner.begin({ workflowId, version: found.version, sessionId })
      const message = `Workflow run ${runId} started; inspect its progress from the workflow panel.`
      return { runId, status: 'running', message }
    },
  })
  return { identity: 'workflow_tools', category: 'collaboration', tools: [run] }
}
