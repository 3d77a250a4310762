/*
 * Runs the services against a scripted model server and compares what sessions have spent at three
 * providers with the same model. Each round sends a message, waits for the end of the turn and
 * reads the session's total. Totals grow from round to round, so the order of the rounds matters:
 * the first one uses up two of the limits, and the price set at the end meets a session that has
 * spent nothing.
 */
import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import { expect, onTestFinished, test } from 'vitest'
import { type ModelRequest, startModelServer } from '../../test/support/modelServer/index.ts'
import { openTestBase } from '../../test/support/serviceBase.ts'
import { LOCAL_DEVICE_ID } from './ipc/index.ts'
import { openServices } from './services.ts'

/** What the application asks beside the conversation, such as for a title, costs next to nothing here. */
function takeMillion({ body }: ModelRequest) {
  // Only requests with tools count. A million tokens each way make the cost equal to the input
  // price plus the output price per million.
  const tokens = body.tools ? 1_000_000 : 0
  return [{ usage: { input: tokens, output: tokens } }, 'Done.']
}

test('a model costs what its own service takes, and a correction counts from the next turn on', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  server.play({ '*': [takeMillion] })
  // All three share one address, so the differing costs cannot come from it.
  const record = { type: 'openai-compatible', baseUrl: server.url, models: ['deepseek/deepseek-v4-pro'] }
  const providers = [
    { ...record, id: 'maker', name: 'DeepSeek', catalogId: 'deepseek', models: ['deepseek-v4-pro'] },
    { ...record, id: 'router', name: 'OpenRouter', catalogId: 'openrouter' },
    { ...record, id: 'own', name: 'LM Studio', type: 'lmstudio' },
  ]
  const base = openTestBase({ settings: { providers } })
  const host = { version: '0', systemLocale: 'en-US', openExternal: async () => {} }
  const { dispatch, disposers } = await openServices({ base, ...host })
  onTestFinished(async () => {
    for (const { dispose } of disposers) await dispose()
  })
  const ask = <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
    dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
  const countTurns = (sessionId: string) =>
    base.events.filter((event) => event.kind === 'session-turn' && event.sessionId === sessionId).length
  const work = async (sessionId: string) => {
    // Counted before sending, since a quick turn could otherwise end unnoticed. The total is read
    // only after the turn has been reported.
    const turns = countTurns(sessionId)
    await ask('session:send', { sessionId, text: `Go ${turns}` })
    await expect.poll(() => countTurns(sessionId)).toBe(turns + 1)
    return (await ask('session:get', { sessionId }))?.spentUsd
  }

  // The limit lies below the cost of one turn at the first two providers.
  const place = { projectPath: base.root, environmentId: 'local', mode: 'yolo', spendLimitUsd: 1 } as const
  const sessions = await Promise.all(
    providers.map(({ id: providerId, models }) => ask('session:create', { ...place, providerId, modelId: models[0] })),
  )
  const [maker, router, own] = sessions.map(({ id }) => id) as [string, string, string]
  // The awaits in the list run one after another. The first turns are let through although they
  // end above the limit of 1.
  expect([await work(maker), await work(router), await work(own)]).toEqual([
    expect.closeTo(2.64, 2),
    expect.closeTo(1.305, 2),
    0,
  ])
  // Now the sum from the turn before stands against the limit, and the message itself is refused.
  await expect(work(maker)).rejects.toThrow('spend limit')
  await expect(work(router)).rejects.toThrow('spend limit')
  expect(await work(own)).toBe(0)

  // The window names no prices of its own; the expected cost is that of the prices beside it.
  const windows = [{ startUtc: '00:00', endUtc: '00:00', pricing: {} }]
  const declaration = { pricing: { input: 0.1, output: 0.2 }, windows }
  await ask('provider:setModelPricing', { id: 'own', modelId: record.models[0]!, declaration })
  // One million at 0.1 and one at 0.2 make 0.3. The two earlier turns stay free; charged
  // afterwards, they would bring the total to 0.9.
  expect(await work(own)).toBeCloseTo(0.3)
})
