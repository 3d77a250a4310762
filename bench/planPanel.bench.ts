/*
 * Measures in a browser how long a page takes from an event about a changed plan to a picture that
 * shows the change, for 500 tasks against 10. Both pages stay open while they take turns, and each
 * event carries the whole plan, in which one title differs from the round before. The median of
 * the small plan is the baseline, so the goal is about how the time grows with the number of
 * tasks.
 */
import type { EventEnvelope } from '@loomdesk/ipc'
import type { Page } from 'playwright-core'
import { planOf, taskOf } from '../src/renderer/src/components/plans/plans.fixture.ts'
import { sessionOf } from '../src/renderer/src/components/sessions/sessions.fixture.ts'
import { bridge } from '../test/support/bridge.ts'
import { InterfaceBrowser } from '../test/support/interface.ts'
import { buildWhenStale } from '../tools/build.ts'
import { answerWith } from './answerWith.ts'
import { type Measurement, median } from './measure.ts'

const ROUNDS = 60

/** In the browser. */
declare const playEvent: (event: EventEnvelope) => void

export const title = 'A plan of 500 tasks, in the page'

/** An agent finishes one task after the other while a person looks at the plan. */
export async function bench(): Promise<Measurement[]> {
  buildWhenStale()
  const browser = await InterfaceBrowser.start()
  try {
    // The pages open one after the other, because openPlan() sets answers on a bridge that both
    // share.
    const [small, large] = [await openPlan(browser, 10), await openPlan(browser, 500)]
    const times = { small: [] as number[], large: [] as number[] }
    for (let round = 0; round < ROUNDS; round++) {
      times.small.push(await changeTask(small, 10, round))
      times.large.push(await changeTask(large, 500, round))
    }
    return [
      {
        name: 'from an event to the changed line',
        value: median(times.large),
        unit: 'ms',
        baseline: { name: 'in a plan of 10 tasks', value: median(times.small) },
        goal: { underTimes: 2 },
      },
    ]
  } finally {
    await browser.close()
  }
}

function writePlan(tasks: number, round: number) {
  // Only task 3 changes with the round, so a plan needs at least four tasks, or openPlan() would
  // wait for a button that never comes. Each task but the first depends on the one before it.
  const items = Array.from({ length: tasks }, (_, index) =>
    taskOf(`t${index}`, {
      title: index === 3 ? `Part 3, seen ${round} times` : `Part ${index}`,
      note: 'What whoever works on it has to know, in a sentence or two.',
      doneWhen: 'All of its tests pass.',
      order: index,
      ...(index > 0 && { dependsOn: [`t${index - 1}`] }),
    }),
  )
  return planOf(`plan-${tasks}`, round, items)
}

async function openPlan(browser: InterfaceBrowser, tasks: number): Promise<Page> {
  answerWith([sessionOf(`plan-${tasks}`)])
  bridge.answer({ 'session:planGet': writePlan(tasks, 0), 'profile:list': { profiles: [], errors: [] } })
  const page = await browser.open('desktop')
  await page.getByRole('button', { name: 'Show the panel' }).click()
  await page.getByRole('button', { name: 'Part 3, seen' }).waitFor()
  return page
}

/** From the message as it arrives to the picture that shows what it says. */
function changeTask(page: Page, tasks: number, round: number): Promise<number> {
  const sessionId = `plan-${tasks}`
  // The page opens with round 0, so the first event must say 1 to change anything.
  const event = { kind: 'session-work-updated', sessionId, payload: writePlan(tasks, round + 1) }
  // The function runs in the page and reaches nothing from here but its arguments. The event
  // therefore travels as text, and parsing it is part of the measured time.
  return page.evaluate(
    async ([text, expected]) => {
      // oxlint-disable-next-line unicorn/consistent-function-scoping -- only this function reaches the page
      const nextPicture = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
      // The clock starts just after a picture, so that every round begins at the same point
      // between two of them.
      await nextPicture()
      const started = performance.now()
      playEvent(JSON.parse(text) as EventEnvelope)
      // The timeout set in the animation frame runs after that frame's callbacks, so the text is
      // checked once per picture and the least result is one picture's wait. The words around the
      // number keep "seen 1 times" from matching "seen 11 times".
      do await nextPicture()
      while (!document.querySelector('[data-task=t3]')!.textContent.includes(expected))
      return performance.now() - started
    },
    [JSON.stringify(event), `seen ${round + 1} times`] as const,
  )
}
