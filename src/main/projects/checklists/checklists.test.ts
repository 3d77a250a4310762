/*
 * Plays a person and an agent who work on the same checklist, with a scripted model server. The
 * same session asks for checklist tools twice, before and after it joins the project, which shows
 * that the tools follow the session's current project. At the end the test compares the stored
 * checklist, the broadcast events and what the model was told.
 */
import type { ChecklistDetail } from '@loomdesk/ipc/areas/checklist'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../../test/support/agentWorld.ts'
import { openTeam } from '../team.fixture.ts'

test('an agent works on the checklists of its project with the people, and on no others', async () => {
  const world = await openAgentWorld({}, { account: { id: 'ana', ask: openTeam().askAs('ana') } })
  const { invoke, server, events } = world
  const created = await invoke('project:create', { organizationId: 'team', title: 'Shop', idea: '', repoPath: '/shop' })
  const projectId = created.ok ? created.project.id : ''
  const answer = await invoke('checklist:create', { projectId, title: 'Release' })
  const { id: checklistId } = (answer as { checklist: ChecklistDetail }).checklist
  await invoke('checklist:rename', { projectId, checklistId, title: 'First release' })

  const sessionId = await world.create()
  // Sending does not wait for the agent's turn to end, so this polls until the session is idle.
  // Assertions after it see the finished turn.
  const ask = async (text: string) => {
    await invoke('session:send', { sessionId, text })
    await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  }
  // The empty endDate and categoryId are how a model says "none". Both have to reach the service
  // as null and not as empty strings.
  const add = {
    call: 'checklist_create_item',
    input: { checklistId, title: 'Test the basket', dueDate: '2027-01-31', endDate: '', categoryId: '' },
  }
  // No task has this id, so the update is refused. It must leave no event behind.
  const late = { checklistId, itemId: 'gone', expectedVersion: 1, status: 'done' }
  server.play({
    alone: [{ call: 'tool_search', input: { query: 'checklist' } }, 'Nothing.'],
    together: [
      { call: 'tool_search', input: { name: 'checklist_create_item', load: true } },
      { call: 'tool_search', input: { name: 'checklist_update_item', load: true } },
      add,
      { call: 'checklist_update_item', input: late },
      'Added.',
    ],
  })
  await ask('alone')
  // The last request carries the result of the search, which must not offer the tool while the
  // session has no project.
  expect(JSON.stringify(server.requests.at(-1))).not.toContain('checklist_create_item')

  await invoke('session:attachToProject', { sessionId, projectId })
  await ask('together')
  expect(await invoke('checklist:get', { projectId, checklistId })).toMatchObject({
    checklist: {
      title: 'First release',
      items: [{ title: 'Test the basket', dueDate: '2027-01-31', updatedBy: 'ana' }],
    },
  })
  // Creating, renaming, and the agent's task. What was refused has changed nothing.
  expect(events.filter(({ kind }) => kind === 'checklists-updated').map(({ payload }) => payload)).toEqual(
    Array.from({ length: 3 }, () => ({ projectId, checklistId })),
  )
  // The refusal comes back to the model as the tool's result and does not end the turn.
  expect(JSON.stringify(server.requests.at(-1))).toContain('not_found')
})
