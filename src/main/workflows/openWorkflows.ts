import { join } from 'node:path'
import { workflowChannels } from '@loomdesk/ipc/areas/workflow'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { WorkflowStore } from './workflowStore.ts'

/** Opens what people have written down for agents to do step by step. */
export function openWorkflows({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
  const store = new WorkflowStore({
    path: join(dataDir, 'workflows.json'),
    warn: (facts, message) => log.warn(facts, message),
  })
  return {
    store,
    channels: serve(workflowChannels, {
      'workflow:list': () => store.list(),
      'workflow:save': (input) => store.save(input),
      'workflow:delete': ({ id, version }) => store.delete(id, version),
    }),
  }
}
