/*
 * Creates automations that are already due, lets a person start one by hand in between, and at the
 * end compares three accounts of what happened: the runs the application lists, the words the
 * agents left in the diary, and the promises it gave. Every automation gets a random word of its
 * own, which ties its entries in the diary to its schedule. Begin has to come first, since it
 * keeps the model and the folders that later steps need.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { SqliteCronStore } from '@loomdesk/engine-core/automations'
import type { AutomationRun } from '@loomdesk/ipc/areas/scheduler'
import { expect, vi } from 'vitest'
import { countInDiary, orderToWrite } from './diary.ts'
import type { Place } from './place.ts'
import type { Undertaking } from './undertaking.ts'

const MINUTE_MS = 60_000

/** Automations that are due while the application runs, and while it doesn't. No agent begins twice for one of them. */
export class AutomationRuns implements Undertaking {
  readonly sessionIds: readonly string[] = []
  /** The word that the agent of each writes, by the automation's id. */
  readonly #words = new Map<string, string>()
  /** Those that a person has wanted, and that were promised. */
  readonly #promised: string[] = []
  /** How often a person has wanted one, also where nobody has heard what became of it. */
  #wishes = 0
  /**
   * Stays undefined until begin has had its answer, and whileClosed creates nothing before that.
   */
  #model: { providerId: string; modelId: string } | undefined
  #folder = ''
  #dataDir = ''

  async begin({ ask, folder, dataDir }: Place): Promise<void> {
    const [{ providerId, modelId } = expect.unreachable()] = await ask('provider:modelOptions')
    this.#folder = folder
    this.#dataDir = dataDir
    this.#model = { providerId, modelId }
    this.#createDue()
  }

  async disturb({ ask, toolUserId }: Place): Promise<void> {
    // A Map keeps the order of insertion, so this is always the automation created first. The
    // check relies on that when it allows extra runs.
    const [scheduleId] = this.#words.keys()
    if (!scheduleId) return
    // Counted before the call: if the application is killed before it answers, a run may exist
    // that nobody was told about. Only an answer makes it a promise.
    this.#wishes += 1
    const { executionId } = await ask('scheduler:run', { scheduleId, approvalSessionId: toolUserId })
    this.#promised.push(executionId)
  }

  whileClosed(): void {
    if (this.#model) this.#createDue()
  }

  async finish({ ask }: Place): Promise<string[]> {
    const faults: string[] = []
    for (const [scheduleId, word] of this.#words) {
      const readRuns = () => ask('scheduler:executions', { scheduleId })
      const areOver = async () => {
        const runs = await readRuns()
        // An empty list isn't an end, because a due automation may not have been picked up yet.
        return runs.length > 0 && runs.every(({ status }) => status !== 'running' && status !== 'pending')
      }
      // Running out of time isn't thrown. The check then finds runs that aren't over, or none, and
      // reports them as a fault with their details.
      await vi.waitUntil(areOver, { timeout: 90_000, interval: 200 }).catch(() => {})
      faults.push(...this.#check(await readRuns(), scheduleId, word))
    }
    const known = await Promise.all(
      [...this.#words.keys()].map((scheduleId) => ask('scheduler:executions', { scheduleId })),
    )
    // A promised id must be found among the runs of some automation, whatever its status.
    const lost = this.#promised.filter((id) => !known.flat().some(({ runId }) => runId === id))
    return [...faults, ...lost.map((id) => `The run ${id} of an automation is lost.`)]
  }

  #check(runs: readonly AutomationRun[], scheduleId: string, word: string): string[] {
    // Only the first automation is ever started by hand, so the others must have exactly one run.
    const wishes = scheduleId === this.#words.keys().next().value ? this.#wishes : 0
    const areOver = runs.every(({ status }) => status === 'success' || status === 'failed')
    const successes = runs.filter(({ status }) => status === 'success').length
    const begun = countInDiary(this.#folder, word)
    // With one wish there may be 1 or 2 runs. If 2 are listed and 1 succeeded, the diary may hold
    // the word once or twice: a failed run may have written before it broke off, but no run may
    // write twice.
    const isSound = runs.length >= 1 && runs.length <= 1 + wishes && begun >= successes && begun <= runs.length
    return areOver && isSound ? [] : [`An automation was done ${begun} times, and its runs are ${JSON.stringify(runs)}`]
  }

  /** As another process would, and a minute ago. */
  #createDue(): void {
    const due = new Date()
    const word = randomUUID()
    const store = new SqliteCronStore({
      dbPath: join(this.#dataDir, 'automations.db'),
      // At 14:05:30 the pattern is “5 14 * * *”. Seen from 14:04:30, the next time is 14:05, which
      // has already come. With the real time it would be tomorrow.
      now: () => due.getTime() - MINUTE_MS,
    })
    try {
      const { externalId } = store.createHubSchedule({
        ...this.#model,
        name: 'Diary',
        prompt: orderToWrite(word),
        cronPattern: `${due.getUTCMinutes()} ${due.getUTCHours()} * * *`,
        timezone: 'UTC',
        workspaceRoot: this.#folder,
        environmentId: 'local',
        tools: ['run_commands'],
        misfire: 'run-once',
        catchUp: 'latest',
        overlap: 'queue',
      })
      this.#words.set(externalId, word)
    } finally {
      store.close()
    }
  }
}
