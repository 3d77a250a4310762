/*
 * Builds prompts from hand-made plan items, with no session or server, and compares their opening,
 * order and ending with what each phase calls for.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { expect, test } from 'vitest'
import { buildUltraPrompt } from './ultraPrompt.ts'

function item(id: string, fields: Partial<PlanItem> = {}): PlanItem {
  return { id, title: `Title ${id}`, status: 'pending', type: 'task', ...fields }
}

test('An agent reads what its task needs, and a reviewer what was done for it', () => {
  const task = item('b', { dependsOn: ['a'], doneWhen: 'It runs' })
  // Seen from b, a is a dependency, c a dependent and d unrelated. The note of 1000 characters
  // exceeds the 300 that a prompt keeps, hence the ellipsis expected below.
  const planItems = [item('a', { note: 'x'.repeat(1000) }), task, item('c', { dependsOn: ['b'] }), item('d')]
  const context = { sessionSummary: 'Shop', planDigest: 'Digest', planItems, constraints: ['Be brief'] }

  const prompt = buildUltraPrompt(context, task, 'implementation', 'First try', 'Add a test')
  expect(prompt).toMatch(/^Implement task \[b\]: Title b\n\nCompletion criteria: It runs\n\nSession summary:\nShop\n\n/)
  // The blank line right after c proves that d is not listed.
  expect(prompt).toMatch(
    /Related tasks:\n- \[pending\] \(dependency\) a: Title a — x+…\n- .+ \(dependent\) c: Title c\n\n/,
  )
  expect(prompt).toMatch(
    /Constraint: Be brief\n\nImplement only .+First try\n\nReviewer requested changes:\nAdd a test$/s,
  )

  // Nothing in this plan relates to d, so the section is dropped whole.
  const review = buildUltraPrompt({ ...context, planItems: [task] }, item('d'), 'review')
  expect(review).toMatch(/^Review task .+Implementation summary is missing\.$/s)
  expect(review).not.toContain('Related tasks')
})
