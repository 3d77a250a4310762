import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { PendingPrompt } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { WaitingMessages } from './waitingMessages.ts'

const [first, second, third] = ['first', 'second', 'third'].map((name): PendingPrompt => ({
  id: name,
  prompt: name,
  delivery: 'queue',
  clientMessageId: name,
})) as [PendingPrompt, PendingPrompt, PendingPrompt]

/** One start of the application after the other, on the same disk. */
function useStarts() {
  const { dataDir, log } = openTestBase()
  mkdirSync(join(dataDir, 'sessions', 's'), { recursive: true })
  return (conversation: readonly PendingPrompt[] = []) => {
    const state = { isRunning: true, queue: [] as readonly PendingPrompt[] }
    const pendingPrompts = {
      list: () => state.queue,
      restore: ({ prompts }: { prompts: readonly PendingPrompt[] }) => void (state.queue = prompts),
    }
    const readMessages = async () => conversation.map(({ clientMessageId }) => ({ metadata: { clientMessageId } }))
    const needs = {
      dataDir,
      log,
      engine: { engine: { pendingPrompts, readMessages } },
      quitting: new AbortController().signal,
    }
    const engines = { isUsable: () => state.isRunning, isStopping: () => false }
    const waiting = new WaitingMessages({ ...needs, engines } as unknown as ConstructorParameters<
      typeof WaitingMessages
    >[0])
    const report = (queue: readonly PendingPrompt[], delivered?: PendingPrompt) => {
      state.queue = queue
      waiting.follow('s', { prompts: [...queue], delivered })
    }
    /** What waits when nobody runs the session. */
    const readRest = async () => {
      state.isRunning = false
      await waiting.restore('s')
      return state.queue.map(({ prompt }) => prompt)
    }
    return { waiting, report, readRest, endEngine: () => void (state.isRunning = false) }
  }
}

test('a message that the agent has just got survives a crash, whatever begins to wait in that moment', async () => {
  const start = useStarts()
  const { report, waiting } = start()
  report([first, second])
  report([second], first)
  report([second, third])
  expect(await start().readRest()).toEqual(['first', 'second', 'third'])
  expect(await start([first]).readRest()).toEqual(['second', 'third'])

  waiting.followTurnEnd('s')
  expect(await start().readRest()).toEqual(['second', 'third'])
})

test('the same while the engine takes the session up anew', async () => {
  const start = useStarts()
  const { report, waiting } = start()
  report([first, second])
  await waiting.keep('s', async () => {
    report([])
    report([second], first)
  })
  expect(await start().readRest()).toEqual(['first', 'second'])
})

test('a session that is put away while its engine starts anew keeps what waits', async () => {
  const start = useStarts()
  const { report, waiting, endEngine } = start()
  report([first, second])
  const starting = Promise.withResolvers<void>()
  const started = waiting.keep('s', () => starting.promise)
  await waiting.keep('s', async () => {
    starting.reject(new Error('It was stopped.'))
    await expect(started).rejects.toThrow('It was stopped.')
    report([])
    endEngine()
  })
  expect(await start().readRest()).toEqual(['first', 'second'])
})
