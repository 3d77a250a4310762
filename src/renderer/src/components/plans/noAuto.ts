import type { PlanAuto } from '@loomdesk/ipc/areas/plan'

/** The state of a session that has never gone on by itself. */
export const noAuto: PlanAuto = {
  mode: 'off',
  maxCycles: 0,
  maxMinutes: 0,
  maxTokens: 0,
  maxCostUsd: 0,
  stopping: false,
  cycle: 0,
  tokens: 0,
}
