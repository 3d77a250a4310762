/*
 * Runs setGoal against a faked bridge and a faked workbench, and checks which goal commands and
 * messages leave it, and in what order. Both kinds of call are pushed into one list, so a test
 * compares the whole sequence at once. The answer, the shown session and the goal are variables
 * that the fakes read when they are called, so a test can change them between two runs.
 */
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import type { Workbench } from '../../contributions/index.ts'
import { clearSessionDraft, readDraft } from '../sessions/sessionDrafts.ts'
import { toastStore } from '../../store/toasts.ts'
import { planOf } from './plans.fixture.ts'
import { setGoal } from './setGoal.ts'

let happened: unknown[]
let goal: string | undefined
/** What the person answers. */
let answer: string | null
/**
 * The id of the session on screen. setGoal compares it with its own session once the plan has been
 * read.
 */
let shown: string

const workbench = {
  ask: async () => answer,
  now: () => ({ session: { id: shown } }),
} as unknown as Workbench

const run = (words: string) => setGoal(workbench, { id: 's', title: 'S' }, words)

beforeEach(() => {
  happened = []
  goal = undefined
  answer = null
  shown = 's'
  toastStore.set([])
  // Built anew at each call, so a goal that a test sets halfway is in the next plan that is read.
  const plan = () => {
    const empty = planOf('s', 0, [])
    return { ...empty, auto: { ...empty.auto, ...(goal && { goal: { condition: goal } }) } }
  }
  bridge.answer({
    'session:planGet': plan,
    'session:planGoalCommand'(command) {
      happened.push(command)
      return plan()
    },
    'session:send': ({ text }) => void happened.push(text),
  })
})

test('an objective becomes the goal, and the next message', async () => {
  await run('ship the release')
  answer = 'ship it'
  await run('')
  expect(happened).toEqual([
    { sessionId: 's', action: 'start', condition: 'ship the release' },
    'ship the release',
    { sessionId: 's', action: 'start', condition: 'ship it' },
    'ship it',
  ])
})

test('a refused goal stays in the composer', async () => {
  bridge.answer({
    'session:planGoalCommand'() {
      throw new Error('The plan is damaged.')
    },
  })
  await run('ship the release')
  expect(readDraft('s').text).toBe('/goal ship the release')
  expect(toastStore.getState()).toMatchObject([{ description: 'The plan is damaged.' }])
  clearSessionDraft('s')
})

// The goal has already been started when sending fails, so a pause has to follow it. The draft
// then holds the bare words, while a refused goal comes back with "/goal" before them.
test('without a message the agent does not begin', async () => {
  bridge.answer({
    'session:send'() {
      throw new Error('No network.')
    },
  })
  await run('ship it')
  expect(happened).toEqual([
    { sessionId: 's', action: 'start', condition: 'ship it' },
    { sessionId: 's', action: 'pause' },
  ])
  expect(readDraft('s').text).toBe('ship it')
})

test('nothing is sent to pause a goal, to read it, or when the person thinks again', async () => {
  // Control words match in any case: "Pause" becomes the action alone, with no condition and no
  // message.
  await run('Pause')
  await run('')
  // There is an answer now, but it must not be asked for while another session is shown.
  shown = 'another session'
  answer = 'ship it'
  await run('')
  goal = 'ship it'
  shown = 's'
  await run('')
  expect(happened).toEqual([{ sessionId: 's', action: 'pause' }])
  expect(toastStore.getState()).toMatchObject([{ description: 'ship it' }])
})
