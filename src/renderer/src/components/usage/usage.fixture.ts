/*
 * Sample data for the usage components: three accounts, a report built from them, and buckets for
 * the history. The accounts cover the branches of AccountUsage: one with limit windows and a token
 * cap, one with a balance and two models, and a local one without any usage. The first has used 2
 * of 10 billion tokens, so its cap shows 20%. The buckets are out of date order and one has no
 * cost, which gives the sorting and the dash something to work on.
 */
import type { MetricBucket } from '@loomdesk/ipc/areas/metrics'
import type { ProviderUsage, UsageReport } from '@loomdesk/ipc/areas/usage'

/**
 * Spread first in each entry, so that what follows can override it, as turns: 0 does for the local
 * account.
 */
const totals = { cacheReadTokens: 0, cacheWriteTokens: 0, costApplies: true, turns: 12 }

/** An account with a plan, one with money on it, and a server of one's own. */
export const accounts: ProviderUsage[] = [
  {
    id: 'plan',
    name: 'Claude Max',
    engineId: 'claude-code',
    billing: 'subscription',
    limits: {
      scope: 'account',
      provider: 'plan',
      capturedAt: '2026-08-28T12:00:00Z',
      planQuota: true,
      planName: 'Max (20x)',
      windows: [
        { id: 'unified-5h', unit: 'window', usedPercent: 12 },
        { id: 'unified-7d-fable', unit: 'window', usedPercent: 80, label: 'Fable' },
      ],
    },
    totals: { ...totals, provider: 'claude-code', costApplies: false, tokensIn: 1_900_000_000, tokensOut: 100_000_000 },
    models: [],
    monthlyTokenLimit: 10_000_000_000,
  },
  {
    id: 'prepaid',
    name: 'DeepSeek',
    engineId: 'deepseek',
    billing: 'api',
    limits: {
      scope: 'account',
      provider: 'prepaid',
      capturedAt: '2026-08-28T12:00:00Z',
      windows: [],
      balance: { amount: 15.95, currency: 'USD' },
    },
    totals: { ...totals, provider: 'deepseek', tokensIn: 250_000, tokensOut: 40_000, costUsd: 12.5 },
    models: [
      {
        ...totals,
        provider: 'deepseek',
        model: 'deepseek-v4-pro',
        tokensIn: 200_000,
        tokensOut: 30_000,
        costUsd: 12.3,
      },
      { ...totals, provider: 'deepseek', model: 'deepseek-flash', tokensIn: 50_000, tokensOut: 10_000, costUsd: 0.2 },
    ],
  },
  {
    id: 'own',
    name: 'This machine',
    engineId: 'ollama',
    billing: 'local',
    totals: { ...totals, provider: 'ollama', turns: 0, tokensIn: 0, tokensOut: 0 },
    models: [],
  },
]

/**
 * The latest finding names the account own, which is among the accounts, so its name is shown and
 * not the provider id. The metrics add up: 2 baselines, 5 stable, 1 change and 1 reorder make the
 * 9 observations.
 */
export const report: UsageReport = {
  metricsEnabled: true,
  month: '2026-08',
  providers: accounts,
  promptCache: {
    metrics: { observations: 9, baselines: 2, stable: 5, legitimateChanges: 1, reorders: 1, notSupported: 0 },
    latest: {
      providerId: 'openai-compatible',
      accountId: 'own',
      strategy: 'provider-marked',
      classification: 'legitimate_change',
      changedSegments: ['systemPrompt'],
      sequence: 4,
    },
  },
}

/** Two services on one day, and one of them on another. */
export const buckets: MetricBucket[] = [
  { ...totals, date: '2026-08-02', provider: 'groq', model: 'llama', tokensIn: 1000, tokensOut: 500, costUsd: 0.4 },
  { ...totals, date: '2026-08-01', provider: 'groq', model: 'llama', tokensIn: 100, tokensOut: 50, costUsd: 0.1 },
  {
    ...totals,
    date: '2026-08-02',
    provider: 'claude-code',
    model: 'fable',
    tokensIn: 200,
    tokensOut: 0,
    costApplies: false,
  },
]
