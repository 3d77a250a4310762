/*
 * Plays scripted tool calls into one conversation and checks both what the model gets back and
 * what the project channels then show. The steps build on each other: the conversation has no
 * project at first, is attached to one, fills it, and goes offline at the end. Reads then still
 * find what the earlier calls left, while a write fails.
 */
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'
import { openTeam } from './team.fixture.ts'

test('an agent finds the project of its conversation, and writes into its document and its plans', async () => {
  const ask = openTeam().askAs('ana')
  let isOnline = true
  const account = {
    id: 'ana',
    // Looks at isOnline on every request, so the switch near the end cuts off a world that is
    // already open. The tools report such an answer as "offline".
    ask: async (...request: Parameters<typeof ask>) =>
      isOnline ? ask(...request) : { ok: false as const, status: null, code: null },
  }
  const { invoke, create, server, asked, project } = await openAgentWorld(
    { 'team.activeOrganization': 'team' },
    { account },
  )
  const sessionId = await create()
  /** Lets the agent call a tool, and answers what it has got. */
  async function call(tool: string, input: object): Promise<string> {
    const part: AnswerPart = { call: tool, input }
    // The scripted answer is found by this text, so the tool, its input and the connection all go
    // into it.
    const text = `${tool} ${JSON.stringify(input)} ${isOnline}`
    // Three answers in a row: the model loads the tool, calls it, and ends with plain text so that
    // the session can become idle.
    server.play({ [text]: [[{ call: 'tool_search', input: { name: tool, load: true } }], [part], 'Done.'] })
    await invoke('session:send', { sessionId, text })
    await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
    return JSON.stringify(asked().at(-1)?.body.messages)
  }
  await call('project_note', { title: 'Tax', text: 'Included now.' })
  // Without a project the conversation isn't offered this tool, even though the search has just
  // asked for it by name.
  expect(JSON.stringify(asked().at(-1)?.body.tools)).not.toContain('project_note')
  // Some models write "" for whatever they leave out.
  const shopInput = { title: 'Shop', idea: 'Sell things', organizationId: '', repoPath: '' }
  expect(await call('project_create', shopInput)).toContain(project)
  const listing = await invoke('project:list', { organizationId: 'team' })
  const [shop] = listing.ok ? listing.projects : []
  const projectId = shop!.id
  await invoke('session:attachToProject', { sessionId, projectId })

  expect(await call('project_note', { title: 'Tax', text: 'Included now.' })).toContain('Anotado en el documento')
  expect(await invoke('project:contributions', { projectId })).toMatchObject({
    contributions: [{ text: '## Tax\n\nIncluded now.', authorKind: 'agent', model: 'pretend-large' }],
  })
  await call('project_analysis_write', { section: 'risks', blocks: [{ text: 'Nobody buys.' }] })
  // The blank title and phase count as left out, so only the idea changes.
  await call('project_update', { projectId, idea: 'Sell more', title: '', phase: '' })
  expect(await call('project_analysis_read', {})).toMatch(/Sell more.*Nobody buys/)

  await call('plan_create', { title: 'Basket' })
  const plans = await invoke('session:projectPlans', { projectId })
  const planId = plans.ok ? plans.plans[0]!.id : ''
  expect(await call('project_plan_update', { planId })).toContain('al menos un cambio')
  await call('project_plan_update', { planId, title: 'Cart' })
  expect(await call('plan_list', { projectId: '' })).toContain('Cart')

  isOnline = false
  // "MORE" finds "Sell more", because the search ignores case and looks into the ideas too.
  expect(await call('project_list', { query: 'MORE' })).toContain('Shop')
  expect(await call('project_get', { projectId })).toContain('Nobody buys')
  expect(await call('project_update', { projectId, title: 'Market' })).toContain('Failed to update project: offline')
})
