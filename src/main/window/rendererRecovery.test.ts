import { setImmediate } from 'node:timers/promises'
import type { PageGone } from '@loomdesk/desktop-shell'
import { expect, test } from 'vitest'
import { installRendererRecovery } from './rendererRecovery.ts'
import { StandInWindow } from './standInShell.ts'

const crashed: PageGone = { reason: 'crashed', exitCode: 11 }

/** A window under recovery whose questions are answered from `answers`, in order. */
function watchedWindow() {
  const window = new StandInWindow()
  const state = { time: 1_000_000, quitting: false, answers: [] as (boolean | Promise<boolean>)[] }
  const asked: string[] = []
  const reports: unknown[] = []
  // An answer may be a promise that the test settles later, which keeps a question open. With no
  // answer queued, the person refuses.
  const ask = (question: string) => async () => {
    asked.push(question)
    return state.answers.shift() ?? false
  }
  installRendererRecovery(window, {
    reload: () => window.page.reload(),
    confirmReload: ask('crashed'),
    confirmHungReload: ask('hung'),
    isQuitting: () => state.quitting,
    report: (value) => void reports.push(value),
    now: () => state.time,
  })
  async function crash(details = crashed) {
    window.page.crash(details)
    await setImmediate()
  }
  async function hang() {
    window.hang()
    await setImmediate()
  }
  return { window, state, asked, reports, crash, hang }
}

test('the first crash reloads at once, another within a minute asks first', async () => {
  const { window, state, asked, reports, crash } = watchedWindow()
  await crash()
  expect(window.page.reloads).toBe(1)

  // One millisecond short of the minute, so the crash asks. The refusal is no reload attempt and
  // does not restart the minute: 1 ms later, 60,000 ms after the first reload, a crash reloads by
  // itself again.
  state.time += 59_999
  state.answers = [false]
  await crash()
  expect({ asked, reloads: window.page.reloads }).toEqual({ asked: ['crashed'], reloads: 1 })

  state.time += 1
  await crash()
  expect({ asked, reloads: window.page.reloads }).toEqual({ asked: ['crashed'], reloads: 2 })
  expect(reports).toEqual([crashed, crashed, crashed])
})

test('a reload that fails is reported and asks before every further one', async () => {
  const { window, state, asked, reports, crash } = watchedWindow()
  const failures = [new Error('first'), new Error('second')]
  window.page.reloadFailures = [...failures]
  state.answers = [true, true]
  await crash()
  expect(reports).toEqual([crashed, ...failures])
  // The automatic reload and the first confirmed one fail, and the second confirmed one succeeds:
  // three reloads, two questions.
  expect({ asked, reloads: window.page.reloads }).toEqual({ asked: ['crashed', 'crashed'], reloads: 3 })
})

test('a crash during a recovery is reported and starts no second one', async () => {
  const { window, state, reports, crash, hang, asked } = watchedWindow()
  await crash()
  const answer = Promise.withResolvers<boolean>()
  state.answers = [answer.promise]
  await crash()
  await crash()
  await hang()
  expect(asked).toEqual(['crashed'])
  answer.resolve(true)
  await setImmediate()
  expect(window.page.reloads).toBe(2)
  // Each crash is reported even while a recovery is waiting for its answer. The hang adds neither
  // a report nor a question.
  expect(reports).toHaveLength(3)
})

test('a page that hangs is ended and reloaded when the person wants it', async () => {
  const { window, state, asked, hang } = watchedWindow()
  const answer = Promise.withResolvers<boolean>()
  state.answers = [answer.promise]
  await hang()
  await hang()
  expect(asked).toEqual(['hung'])
  answer.resolve(true)
  await setImmediate()
  // Accepting kills the page, and that crash, being the first, reloads without another question.
  expect(window.page.reloads).toBe(1)

  await hang()
  expect({ asked, reloads: window.page.reloads }).toEqual({ asked: ['hung', 'hung'], reloads: 1 })
})

test('nothing comes back that was meant to end', async () => {
  const { window, state, asked, reports, crash, hang } = watchedWindow()
  await crash({ reason: 'clean-exit', exitCode: 0 })
  state.quitting = true
  await crash()
  await hang()
  state.quitting = false
  window.close()
  // Closing has ended the subscriptions, so these last events reach nobody.
  await crash()
  await hang()
  expect({ asked, reports, reloads: window.page.reloads }).toEqual({ asked: [], reports: [], reloads: 0 })
})
