/*
 * Names a branch from a title and a plan's id, then recognises it by the id alone.
 */
import { expect, test } from 'vitest'
import { isBranchOfPlan, namePlanBranch } from './planBranch.ts'

test.each([
  ['Listado de facturas', 'abc12345xyz', 'plan/listado-de-facturas-abc12345'],
  ['Facturación', 'abc12345xyz', 'plan/facturacion-abc12345'],
  ['Alta: enlace "mágico" (v2)', 'abc12345', 'plan/alta-enlace-magico-v2-abc12345'],
  ['«»¿?', 'abc12345xyz', 'plan/abc12345'],
  ['Trabajo durable', 'plan-durable', 'plan/trabajo-durable-plandur'],
  // The cut falls on a blank.
  [`${'a'.repeat(39)} and more`, 'ABC12345', `plan/${'a'.repeat(39)}-abc12345`],
])('a branch says which plan it is of: %s', (title, planId, branch) => {
  // The id is cut before it is stripped: "plan-durable" becomes "plan-dur", then "plandur".
  expect(namePlanBranch(title, planId)).toBe(branch)
  expect(isBranchOfPlan(branch, planId)).toBe(true)
})

test('the branch of something else is not taken for that of a plan', () => {
  for (const branch of [
    'main',
    'abc12345',
    'plan/migration-bbbbbbbb',
    'plan/..-abc12345',
    '--upload-pack=x-abc12345',
  ]) {
    // "plan/..-abc12345" has the right prefix and id, and fails only by its dots.
    expect(isBranchOfPlan(branch, 'abc12345')).toBe(false)
  }
})
