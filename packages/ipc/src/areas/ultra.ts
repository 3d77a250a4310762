import { z } from 'zod'
import { setting } from '../setting.ts'

/** Whether the agents that do the tasks of a plan work in copies of the repository. */
export const agentsUseWorktrees = setting('ultra.agentsUseWorktrees', {
  schema: z.boolean({ error: 'ultra.agentsUseWorktrees must be true or false.' }),
  default: true,
  mustBeValid: true,
})
