/*
 * Checks the text that buildPlanLaunchPrompt gives an agent, by looking for phrases that must be
 * there, must be absent or must follow one another. The tests share one small plan and vary only
 * the handover note, the folder and the flags.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import { expect, test } from 'vitest'
import { buildPlanLaunchPrompt } from './launchPrompt.ts'

const plan: ProjectPlan = {
  id: 'plan',
  title: 'Checkout',
  description: '',
  phase: 'refinar',
  flags: [],
  orderHint: 0,
  createdAt: '2027-01-01T00:00:00.000Z',
  updatedAt: '2027-01-01T00:00:00.000Z',
}
const items: PlanItem[] = [
  { id: 'form', title: 'Form', status: 'done', type: 'task' },
  { id: 'release', title: 'Release', status: 'pending', type: 'milestone' },
  { id: 'pay', title: 'Pay', status: 'pending', type: 'task', doneWhen: 'The card is charged', dependsOn: ['form'] },
]
const launch = { project: { title: 'Shop' }, plan, items, isAutonomous: false }

test('the agent reads the tasks, and is told of no folder that there is not', () => {
  const prompt = buildPlanLaunchPrompt(launch)
  // The milestone is dropped before numbering, so two tasks remain, numbered 1 and 2. The
  // dependency appears as the id form, not as the title, and Form gets no further lines because it
  // has no facts.
  expect(prompt).toContain(
    '## Tareas del plan\n\n1. [pending] Pay\n   Terminada cuando: The card is charged\n   Depende de: form\n\n2. [done] Form\n',
  )
  for (const absent of ['Release', 'checkout principal', 'TODAS las tareas', 'Te lo dejaron']) {
    expect(prompt).not.toContain(absent)
  }
})

test('the agent begins in its copy, with the note of whoever worked on the plan before', () => {
  const handover = {
    handoffSummary: 'The card form is done.',
    handoffBy: 'Ana',
    handoffAt: '2027-01-02T10:00:00.000Z',
    lastPushedCommit: '0123456789abcdef',
    branch: 'plan/checkout-plan',
    prUrl: 'https://example.com/1',
  }
  const prompt = buildPlanLaunchPrompt({ ...launch, plan: { ...plan, ...handover }, worktreePath: '/copies/checkout' })
  // Listed in the order in which the agent should read them; each becomes the position of its
  // first occurrence. The date is cut to ten characters and the commit to seven.
  const places = [
    'Vas a ejecutar',
    '/copies/checkout',
    'checkout principal',
    'lo cedió por Ana, el 2027-01-02. Esto es lo que dejó escrito:\n\nThe card form is done.\n\n',
    'publicado en `plan/checkout-plan`, hasta el commit `0123456`.',
    'La revisión abierta está en https://example.com/1.',
    '## Tareas del plan',
  ].map((text) => prompt.indexOf(text))
  // A missing phrase gives -1, which could pass the order check below if it came first.
  expect(places).not.toContain(-1)
  expect(places).toEqual(places.toSorted((a, b) => a - b))
})

test('while the plan is being agreed on, nothing asks the agent to build it', () => {
  // Both flags are set on purpose: refining has to win, so the goal of closing all tasks is left
  // out although the launch is autonomous.
  const prompt = buildPlanLaunchPrompt({ ...launch, isAutonomous: true, isRefining: true })
  for (const expected of ['ACORDARLO', 'docs/plan/']) expect(prompt).toContain(expected)
  for (const absent of ['Vas a ejecutar', 'TODAS las tareas']) expect(prompt).not.toContain(absent)
})
