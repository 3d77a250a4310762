/*
 * Puts one refused edit at a time through `checkPlanEdits`, with `tester` as the only profile and
 * `m` as the only model, and expects the matching message.
 */
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import { expect, test } from 'vitest'
import { checkPlanEdits } from './checkPlanEdits.ts'

const edit = (fields: Partial<PlanEdit>): PlanEdit => ({ op: 'add', id: 'a', type: 'task', ownedPaths: [], ...fields })

test.each([
  [{ status: 'in_progress' }, 'cannot be set to in_progress'],
  [{ eligibleAgents: ['tester', 'x'], agent: 'y' }, 'unknown agent "x", "y" in task "a"'],
  [{ model: 'n' }, 'model "n" in task "a" is not an available model id. Available: m.'],
  [{ ownedPaths: undefined }, 'needs ownedPaths'],
] as const)('An agent cannot write %j into a plan that others work off', (fields, message) => {
  const check = (op: PlanEdit['op']) => () =>
    checkPlanEdits([edit({ ...fields, op } as Partial<PlanEdit>)], ['tester'], [{ modelId: 'm' }])
  expect(check('add')).toThrow(message)
  // The same fields pass in a removal, which writes none of them into the plan.
  expect(check('remove')).not.toThrow()
})
