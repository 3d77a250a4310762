import { vi } from 'vitest'
import { PLAN_CLOSING } from '../../../src/shared/plans/continuation.ts'
import type { ModelRequest, Scripts } from '../../support/modelServer/index.ts'
import type { Place } from './place.ts'
import type { Undertaking } from './undertaking.ts'

const PLANNED_TASKS = ['first', 'second', 'third', 'fourth']

/** What ends in the background, and each start, may give an agent another turn. */
export const FURTHER_ANSWERS = Array<string>(20).fill('I have heard.')

/** An agent finishes one task at a time, and would like to name it, too. */
export const planScripts: Scripts = {
  [PLAN_CLOSING]: [
    (request) => {
      const operations = [{ id: readyTaskIn(request), status: 'done', title: 'As the agent calls it' }]
      return ['I finish a task.', { call: 'plan_update', input: { operations } }]
    },
    'It is done.',
    ...FURTHER_ANSWERS,
  ],
}

/** A plan on which its agent goes on by itself, however often it is killed, while a person corrects the titles and a job ends. */
export class SelfDrivenPlan implements Undertaking {
  readonly sessionIds: string[] = []
  #hasBegun = false
  /** What each title may be: the last one that was saved, and those after it of which nobody knows. */
  readonly #titles = new Map(PLANNED_TASKS.map((id) => [id, [id]]))

  async begin({ ask, folder }: Place): Promise<void> {
    const place = { environmentId: 'local', projectPath: folder, mode: 'yolo' } as const
    const { id: sessionId } = await ask('session:create', place)
    this.sessionIds.push(sessionId)
    const ops = PLANNED_TASKS.map((id) => ({ op: 'add', id, title: id, status: 'pending', type: 'task' }) as const)
    await ask('session:planUserEdit', { sessionId, ops })
    this.#hasBegun = true
    await ask('session:planSetAuto', { sessionId, mode: 'auto' })
    const command = 'sleep 0.5; echo built'
    await ask('backgroundJob:start', { sessionId, name: 'Build', command, kind: 'local', completionMode: 'auto' })
  }

  /** Corrects a title. */
  async disturb({ ask }: Place, random: () => number): Promise<void> {
    const [sessionId] = this.sessionIds
    if (!sessionId || !this.#hasBegun) return
    const id = PLANNED_TASKS[Math.floor(random() * PLANNED_TASKS.length)]!
    const title = `Title ${random()}`
    const titles = this.#titles.get(id)!
    titles.push(title)
    await ask('session:planUserEdit', { sessionId, ops: [{ op: 'update', id, title }] })
    titles.splice(0, titles.indexOf(title))
  }

  /** Waits for the agent, and answers what has become of the plan against all expectation. */
  async finish({ ask }: Place): Promise<string[]> {
    const [sessionId] = this.sessionIds
    if (!sessionId) return []
    const read = () => ask('session:planGet', { sessionId })
    // The application was killed before there was anything to go on with.
    if ((await read()).auto.mode === 'off') return []
    const countDone = async () => (await read()).items.filter(({ status }) => status === 'done').length
    for (const count of PLANNED_TASKS.keys())
      await vi.waitUntil(async () => (await countDone()) > count, 180_000).catch(() => {})
    const { items, auto } = await read()
    await ask('session:planSetAuto', { sessionId, mode: 'off' })
    const expected = PLANNED_TASKS.map((id) => items.find((item) => item.id === id))
    return expected.flatMap((item, index) => {
      const titles = this.#titles.get(PLANNED_TASKS[index]!)!
      if (item?.status === 'done' && titles.includes(item.title)) return []
      return `Task ${PLANNED_TASKS[index]} is ${JSON.stringify(item)}, and not ${titles.join(' or ')}: ${JSON.stringify(auto)}`
    })
  }
}

function readyTaskIn({ turns }: ModelRequest): string {
  const text = turns.findLast((turn) => turn.text.includes(PLAN_CLOSING))!.text
  return [...text.matchAll(/^- (\S+) \(\w+\): \[ready\]/gm)].at(-1)![1]!
}
