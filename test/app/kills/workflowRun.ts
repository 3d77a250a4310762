/*
 * It saves a workflow of three steps, starts it in a session of its own, and checks after a
 * restart that it can be brought to its end. The steps are orders to write in a diary, so that
 * counting entries in the folder shows how often each was really done. The fields filled in by
 * begin tell finish how far the beginning came before the kill.
 */
import { randomUUID } from 'node:crypto'
import { vi } from 'vitest'
import { countInDiary, orderToWrite } from './diary.ts'
import type { Place } from './place.ts'
import type { Undertaking } from './undertaking.ts'

/** A workflow that pauses when the application ends, and goes on from there when its person wants it to. */
export class WorkflowRun implements Undertaking {
  readonly sessionIds: string[] = []
  readonly #workflowId = `workflow-${randomUUID()}`
  /**
   * A fresh id for each step keeps its diary entries apart from those of other workflows in the
   * same folder.
   */
  readonly #steps = ['first', 'second', 'third'].map((name) => `${name}-${randomUUID()}`)
  #runId: string | undefined

  async begin({ ask, folder }: Place): Promise<void> {
    const steps = this.#steps.map((id) => {
      return { id, kind: 'implement' as const, objective: orderToWrite(id), maxIterations: 5 }
    })
    const own = { profileId: 'session', modelId: 'session' }
    await ask('workflow:save', { ...own, id: this.#workflowId, version: 1, name: 'Diary', steps })
    const { id } = await ask('session:create', { environmentId: 'local', projectPath: folder, mode: 'yolo' })
    this.sessionIds.push(id)
    const { runId } = await ask('workflow:run', { sessionId: id, workflowId: this.#workflowId, version: 1 })
    // This is set only once the start was confirmed. If the kill comes earlier, finish accepts
    // that there is no run; afterwards a missing run counts as lost.
    this.#runId = runId
  }

  async finish({ ask, folder }: Place): Promise<string[]> {
    const [sessionId] = this.sessionIds
    if (!sessionId) return []
    const readRuns = () => ask('workflow:run:list', { sessionId })
    const [run, ...others] = await readRuns()
    if (!run) return this.#runId === undefined ? [] : ['The run of a workflow is lost.']
    if (run.status === 'running' || others.length > 0) {
      return [`After the start, the runs of a workflow are ${JSON.stringify([run, ...others])}`]
    }
    // The completed steps are noted before the run goes on, since the later check needs to know
    // where it stood.
    const { runId, completedStepIds: done } = run
    // Passing the runId continues the paused run instead of asking for a new one.
    if (run.status === 'paused')
      await ask('workflow:run', { sessionId, workflowId: this.#workflowId, version: 1, runId })
    const hasEnded = async () => !['running', 'paused'].includes((await readRuns())[0]!.status)
    await vi.waitUntil(hasEnded, { timeout: 180_000, interval: 100 })
    const [ended] = await readRuns()
    const isWhole = ended!.status === 'passed' && ended!.completedStepIds.join() === this.#steps.join()
    // With one step completed before, counts of 1, 2, 1 are fine, because index 1 was at work.
    // Counts of 2, 1, 1 are not, as a completed step was done again, and a count of 0 is wrong
    // anywhere.
    const counts = this.#steps.map((id) => countInDiary(folder, id))
    // The one at work when the application ended was begun twice.
    const isRepeated = counts.some((count, index) => count === 0 || (count > 1 && index !== done.length))
    return [
      ...(isWhole ? [] : [`A workflow has ended as ${JSON.stringify(ended)}`]),
      ...(isRepeated
        ? [`The steps of a workflow were done ${counts.join(', ')} times, with ${done.length} before.`]
        : []),
    ]
  }
}
