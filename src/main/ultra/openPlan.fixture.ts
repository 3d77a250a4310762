/*
 * Sets up sessions in which several agents work off a plan, for the tests of this folder.
 * `openPlan` writes the tasks and switches the mode on, and `play` scripts the model's answers to
 * the agents that do and review them.
 */
import type { SessionMode } from '@loomdesk/ipc'
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart, ModelRequest, ModelServer } from '../../../test/support/modelServer/index.ts'
import { createRepository } from '../../../test/support/repository.ts'

const ready = '{"status":"ready_for_review","summary":"Done"}'
const approved = '{"status":"approved","summary":"Fine"}'
export const run = (...commands: string[]): AnswerPart => ({ call: 'run_commands', input: { commands } })

/** A session whose plan several agents work off. Without files there is no repository. */
export async function openPlan(
  tasks: Record<string, Partial<PlanEdit>>,
  { files = { 'a.txt': 'one\n', 'b.txt': 'one\n' }, mode }: { files?: Record<string, string>; mode?: SessionMode } = {},
) {
  // The repository has to exist before the session is created in the project.
  const world = await openAgentWorld()
  const { project, create, invoke } = world
  const repository = Object.keys(files).length > 0 ? createRepository(project, files) : undefined
  const sessionId = await create(mode)
  // The fields of a test come last and replace the defaults, such as the task's own id as its only
  // owned path.
  const ops = Object.entries(tasks).map(([id, fields]): PlanEdit => {
    return { op: 'add', id, title: `Write ${id}`, status: 'pending', type: 'task', ownedPaths: [id], ...fields }
  })
  // The tasks are written first, so that the plan is complete when the mode is switched on.
  await invoke('session:planUserEdit', { sessionId, ops })
  await invoke('session:setUltraMode', { sessionId, enabled: true })
  const readStatuses = async () => {
    const { items } = await invoke('session:planGet', { sessionId })
    return items.map(({ status }) => status)
  }
  return { ...world, world, repository, sessionId, readStatuses }
}

/** What each agent does, by the first words that it reads. Reviewers find all well, unless they want changes. */
export function play(
  server: ModelServer,
  steps: Readonly<Record<string, readonly AnswerPart[]>>,
  wantsChanges: (id: string) => boolean = () => false,
): void {
  const answerAt = (index: number) => (request: ModelRequest) => {
    // The first turn tells who asks: `Implement task [a]` gives the phase and the id `a`. Without
    // a match the phase is empty, and the request gets a plain sentence.
    const [, phase = '', id = ''] = /(Implement|Review) task \[(\w+)\]/.exec(request.turns[0]?.text ?? '') ?? []
    if (phase === '') return 'I have heard.'
    // A task without a step at this index reports that it is ready for review.
    if (phase === 'Implement') return steps[id]?.[index] ?? ready
    return wantsChanges(id) ? '{"status":"changes_requested","reason":"More"}' : approved
  }
  // There are answers for the indexes 0 to 2, so a task can have up to three scripted steps.
  server.play({ '*': [answerAt(0), answerAt(1), answerAt(2)] })
}
