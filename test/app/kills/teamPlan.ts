/*
 * It begins and checks a plan that several agents work on in one git repository. begin builds the
 * repository, adds the tasks and turns automatic mode on last; workOnTask supplies the scripted
 * answers of the agents meanwhile. finish then waits for the tasks and for the agents' branches
 * and worktrees to go, and compares the history with what was expected.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import { vi } from 'vitest'
import type { AnswerPart, ModelRequest } from '../../support/modelServer/index.ts'
import { createRepository } from '../../support/repository.ts'
import type { Place } from './place.ts'
import { run } from './runCommand.ts'
import type { Undertaking } from './undertaking.ts'

/**
 * Each key serves as task id, as the file the task owns and as that file's content. The third
 * waits for the first, while first and second are free to run side by side.
 */
const TASKS = { first: [], second: [], third: ['first'] }

/** What each agent does that works on a task or looks at the work of another one. */
export function workOnTask({ turns }: ModelRequest): AnswerPart | undefined {
  // The first turn of a conversation tells which job it has. Without a match the empty array
  // leaves id undefined, and the caller gets no answer from here.
  const [, phase, id] = /(Implement|Review) task \[(\w+)\]/.exec(turns[0]!.text) ?? []
  if (id === undefined) return undefined
  if (phase === 'Review') return '{"status":"approved","summary":"Fine"}'
  // The results of earlier commands serve as memory: the echo comes after &&, so its text shows up
  // only once the file was written.
  const isWritten = turns.some(({ results }) => results.some(({ text }) => text.includes(`written: ${id}`)))
  if (isWritten) return '{"status":"ready_for_review","summary":"Done"}'
  return run(`sleep 0.2; echo ${id} > ${id} && echo "written: ${id}"`)
}

/** Several agents, each in its copy of the repository, do the tasks of a plan, and their work comes together on one branch. */
export class TeamPlan implements Undertaking {
  readonly sessionIds: string[] = []
  #repository: ReturnType<typeof createRepository> | undefined

  async begin({ ask, home }: Place): Promise<void> {
    this.#repository = createRepository(join(home, `team-${randomUUID()}`), { 'mine.txt': 'one\n' })
    // This edit stays uncommitted. finish expects it to be the one change left in the folder after
    // the agents' work was merged.
    this.#repository.write({ 'mine.txt': 'The work of a person.\n' })
    const place = { environmentId: 'local', projectPath: this.#repository.folder, mode: 'yolo' } as const
    const { id: sessionId } = await ask('session:create', place)
    this.sessionIds.push(sessionId)
    const ops = Object.entries(TASKS).map(([id, dependsOn]): PlanEdit => {
      return { op: 'add', id, title: `Write ${id}`, status: 'pending', type: 'task', ownedPaths: [id], dependsOn }
    })
    await ask('session:planUserEdit', { sessionId, ops })
    await ask('session:setUltraMode', { sessionId, enabled: true })
    await ask('session:planSetAuto', { sessionId, mode: 'auto' })
  }

  async finish({ ask }: Place): Promise<string[]> {
    const [sessionId] = this.sessionIds
    if (!sessionId) return []
    const readPlan = () => ask('session:planGet', { sessionId })
    // The application was killed before there was anything to go on with.
    if ((await readPlan()).auto.mode === 'off') return []
    const areDone = async () => (await readPlan()).items.every(({ status }) => status === 'done')
    const hasEnded = await vi.waitUntil(areDone, { timeout: 180_000, interval: 200 }).catch(() => false)
    if (!hasEnded) return [`A plan for several agents stands still: ${JSON.stringify(await readPlan())}`]
    const { git } = this.#repository!
    // Done means that main is the one branch and that the worktree list has a single line, the
    // repository itself.
    const isCleared = () =>
      git('branch', '--format=%(refname:short)') === 'main' && !git('worktree', 'list').includes('\n')
    const hasCleared = await vi.waitUntil(isCleared, { timeout: 60_000, interval: 200 }).catch(() => false)
    // First and second may be committed in either order, so the subjects are sorted before they
    // are compared.
    const commits = git('log', '--format=%s').split('\n').toSorted().join(', ')
    const status = git('status', '--porcelain')
    return [
      ...(hasCleared ? [] : [`Agents have left copies behind: ${git('branch')} ${git('worktree', 'list')}`]),
      ...(commits === 'Change, Write first, Write second, Write third' ? [] : [`Agents have committed: ${commits}`]),
      ...(status === 'M mine.txt' ? [] : [`After the work of agents, the folder of a person is: ${status}`]),
    ]
  }
}
