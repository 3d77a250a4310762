/*
 * Runs a refresh with `fetch` replaced, and compares which addresses and keys were asked with what
 * was published. The helper uses each account's id as its key too, so the key in a request tells
 * which prepared answer to give.
 */
import { expect, test, vi } from 'vitest'
import type { ProviderRecord } from '../providers/index.ts'
import { refreshDeepSeekBalance } from './deepSeekBalance.ts'

const record = (id: string, baseUrl?: string): ProviderRecord => ({
  id,
  type: 'openai-compatible',
  name: id,
  authMode: 'api-key',
  alias: id,
  catalogId: 'deepseek',
  baseUrl,
})
const infos = (total: unknown, currency: unknown = 'USD') => ({ balance_infos: [{ total_balance: total, currency }] })

/** Answers what each account has left after a round in which these are the answers. */
async function refresh(answers: Record<string, unknown>) {
  const asked: unknown[] = []
  // A number among the answers stands for a failing status with an empty body; anything else is
  // sent as JSON.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const key = new Headers(init?.headers).get('authorization')?.replace('Bearer ', '') ?? ''
    asked.push([url, key])
    const answer = answers[key]
    return typeof answer === 'number' ? new Response('', { status: answer }) : Response.json(answer)
  })
  const published: unknown[] = []
  // Two accounts are added to every round that must cause no request: one with another origin, and
  // one at the right origin without a key.
  const records = [
    ...Object.keys(answers).map((id) => record(id, 'https://api.deepseek.com/v1')),
    record('proxy', 'https://proxy.example.com/v1'),
    record('keyless', 'https://api.deepseek.com/v1'),
  ]
  await refreshDeepSeekBalance(
    {
      providers: {
        listProviders: () => records,
        getProviderApiKey: (id) => (id === 'keyless' ? undefined : id),
      },
      limits: { publishAccountLimits: ({ provider, balance }) => void published.push([provider, balance]) },
      log: { debug() {}, info() {}, warn() {}, error() {}, isLevelEnabled: () => false },
      now: Date.now,
    },
    new AbortController().signal,
  )
  return { asked, published }
}

test('each account of DeepSeek is asked with its own key, and no other address’s key goes there', async () => {
  const { asked, published } = await refresh({ refused: 401, mine: infos('12.34'), ours: infos('-0.5', 'CNY') })
  // The accounts are set up with `/v1`, yet the balance is asked at the root of the origin. The
  // refused account comes first, which shows that the others are still asked after it.
  expect(asked).toEqual(['refused', 'mine', 'ours'].map((key) => ['https://api.deepseek.com/user/balance', key]))
  expect(published).toEqual([
    ['mine', { amount: 12.34, currency: 'USD' }],
    ['ours', { amount: -0.5, currency: 'CNY' }],
  ])
})

test('what is no balance leaves the last one as it was', async () => {
  // In turn: no list, an empty list, two texts that are no decimal number, a number where a text
  // is expected, and a currency that is no text. Their indexes serve as account ids.
  const answers = [{}, { balance_infos: [] }, infos('not-a-number'), infos(''), infos(12), infos('1', 7)]
  expect((await refresh(Object.fromEntries(answers.entries()))).published).toEqual([])
})
