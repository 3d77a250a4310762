/*
 * Tests the usage page, the card of the prompt cache, the summaries and the advisor as a person
 * would see them. Each rendering test first sets the answers of the bridge, then renders, then
 * waits for a text that appears only once the answer has arrived. Only after that wait are the
 * remaining texts read at once, without waiting. The summaries are plain functions and are called
 * directly with the fixture's buckets.
 */
import type { AdapterCapabilities } from '@loomdesk/ipc/areas/provider'
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { writeSelectionToAddress } from '../sessions/selectionInAddress.ts'
import { sessionOf } from '../sessions/sessions.fixture.ts'
import { AdvisorSection } from './AdvisorSection.tsx'
import { PromptCacheCard } from './PromptCacheCard.tsx'
import { summarizeByDay, summarizeByProviderModel } from './summarize.ts'
import { accounts, buckets, report } from './usage.fixture.ts'
import { UsagePage } from './UsagePage.tsx'

/** What stands below the name of an account. */
const readAccount = (name: string) =>
  [
    ...screen
      .getByRole('heading', { name })
      .closest('section')!
      .querySelectorAll('dt, dd, li span, div > span, section > p'),
  ].map(({ textContent }) => textContent)

test('each account tells what it took this month and what it has left', async () => {
  // A copy of the last account under its own id and name, with a cap of 1e9 tokens, which the page
  // writes as 1.0G. `as const` keeps 'api' a literal, as the type of `billing` needs.
  const capped = { ...accounts.at(-1)!, id: 'capped', name: 'New', billing: 'api', monthlyTokenLimit: 1e9 } as const
  bridge.answer({ 'usage:report': { ...report, providers: [...accounts, capped] } })
  render(<UsagePage />)
  await screen.findByText('August 2026')
  // 1.9G of input and 100.0M of output make the 2.0G held against the cap of 10.0G, hence 20%. The
  // missing cost reads "no data", not 0.
  expect(readAccount('Claude Max').join(' | ')).toBe(
    'Max (20x) | 5h window | 12% | Fable · Weekly window | 80% | Token cap · Monthly | 2.0G / 10.0G (20%) | ' +
      'Input | 1.9G | Output | 100.0M | Estimated cost | no data',
  )
  // The rows of the models add up to those of the account: 230.0k + 60.0k is 250.0k + 40.0k, and
  // 12.30 + 0.200 is 12.50 USD.
  expect(readAccount('DeepSeek').join(' | ')).toBe(
    'Balance | 15.95 USD | Input | 250.0k | Output | 40.0k | Cost | 12.50 USD | ' +
      'deepseek-v4-pro | 230.0k | 12.30 USD | deepseek-flash | 60.0k | 0.200 USD',
  )
  expect(readAccount('This machine')).toEqual(['Local server: it spends no quota or balance.', 'Not used this month.'])
  // A cap is shown even for an account without any use, at 0%.
  expect(readAccount('New')).toEqual(['Token cap · Monthly', '0 / 1.0G (0%)', 'Not used this month.'])
})

test('what is not recorded is not shown as nothing', async () => {
  // With recording off, the balance remains but the rows of tokens and cost must go, as must "Not
  // used this month.", which nobody could know.
  bridge.answer({ 'usage:report': { ...report, metricsEnabled: false, providers: accounts.slice(1) } })
  render(<UsagePage />)
  await screen.findByText('15.95 USD')
  expect(readAccount('DeepSeek')).toEqual(['Balance', '15.95 USD'])
})

test('the cache of prompts says what the last request did to it, and nothing before the first', async () => {
  const metrics = { observations: 0, baselines: 0, stable: 0, legitimateChanges: 0, reorders: 0, notSupported: 0 }
  bridge.answer({ 'usage:report': { ...report, promptCache: { metrics } } })
  const { unmount } = render(<PromptCacheCard />)
  await screen.findByText('No request has been diagnosed yet.')
  // All the counters are 0 here. The card must say that nothing was diagnosed and not list zeros.
  expect(screen.queryByText('0')).toBeNull()
  // Without this, the first card would still stand in the document beside the second.
  unmount()
  bridge.answer({ 'usage:report': report })
  render(<PromptCacheCard />)
  await screen.findByText('Last request to This machine: something real in the prompt changed (systemPrompt).')
})

test('the history adds up by day and by model, and knows no cost where there is no price', () => {
  expect(summarizeByDay(buckets)).toEqual([
    { date: '2026-08-01', tokens: 150, turns: 12, costUsd: 0.1 },
    { date: '2026-08-02', tokens: 1700, turns: 24, costUsd: 0.4 },
  ])
  // The same 1850 tokens as by day, split by model: 200 + 1650. A model without a price gets
  // undefined, so that it isn't taken for free.
  expect(summarizeByProviderModel(buckets)).toEqual([
    { provider: 'claude-code', model: 'fable', tokens: 200, turns: 12, costUsd: undefined },
    { provider: 'groq', model: 'llama', tokens: 1650, turns: 24, costUsd: 0.5 },
  ])
})

test('the advisor answers about the open session, where its provider offers that', async () => {
  const model = { providerId: 'plan', modelId: 'sol' }
  // The capabilities depend on the provider asked about, and only 'plan' offers an advisor. The
  // advice repeats the model it was asked with, which lets the test see what was sent.
  bridge.answer({
    'session:list': [sessionOf('s', { title: 'Login', ...model })],
    'provider:capabilities': ({ providerId }) => ({ advisor: providerId === 'plan' }) as AdapterCapabilities,
    'session:advise': (input) => ({ text: `**${input.modelId}** read the log twice.` }),
  })
  // Comes before the render, so that the section has an open session from the start.
  writeSelectionToAddress('s')
  render(
    <AppStoreProvider>
      <AdvisorSection />
    </AppStoreProvider>,
  )
  await screen.findByText(/“Login”/)
  await userEvent.click(screen.getByRole('button', { name: 'Ask for advice' }))
  await screen.findByText('read the log twice.')
  // Proves two things: the session's own model was passed on, and the answer is rendered as
  // Markdown, not shown with its asterisks.
  expect(screen.getByText('sol').tagName).toBe('STRONG')
})
