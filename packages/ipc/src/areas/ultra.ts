import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** Whether the agents that do the tasks of a plan work in copies of the repository. */
export const agentsUseWorktrees = setting('ultra.agentsUseWorktrees', {
  schema: z.boolean({ error: 'ultra.agentsUseWorktrees must be true or false.' }),
  default: true,
  mustBeValid: true,
})

/** Who does a task of a plan that several agents work off. Its agents are the tasks with its id as `ultraAssignmentId`. */
export interface PlanAssignment {
  assignmentId: string
  /** The task in the plan. */
  itemId: string
  /** "integration" brings the approved work to the person's branch. */
  phase: 'implementation' | 'review' | 'integration'
  /** It waits between the phases, for another agent with the same files, for the person, or since they have stopped it. */
  status: 'working' | 'waiting' | 'completed' | 'blocked'
  /** Why it is blocked, or what it waits for. */
  reason?: string | undefined
  /** It is blocked since nobody could work on it, and is tried again when the person lets the plan go on. */
  hasFailed?: boolean
  /** How often its review has requested changes. */
  rounds: number
  /** Of its copy of the repository, where it has one. */
  branch?: string | undefined
}

const changing = { permission: LOCAL, remote: ofSession('write') } as const

export const ultraChannels = {
  /**
   * Whether several agents do the tasks of the session's plan. While something runs, agents at work finish their tasks, and
   * no other ones begin.
   */
  'session:setUltraMode': channel(changing, SessionInput.extend({ enabled: z.boolean() })).answers<void>(),
  /** Whether these agents are chosen by their speed instead of their price. Needs the ultra mode. */
  'session:setRaridAzevu': channel(changing, SessionInput.extend({ enabled: z.boolean() })).answers<void>(),
  /** Whether the computer's git is new enough for agents that work in copies. */
  'ultra:canUseCopies': channel({ permission: LOCAL }, z.void()).answers<boolean>(),
} satisfies ChannelArea<'session' | 'ultra'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof ultraChannels> {}
  interface Settings extends SettingValues<typeof agentsUseWorktrees> {}
}
