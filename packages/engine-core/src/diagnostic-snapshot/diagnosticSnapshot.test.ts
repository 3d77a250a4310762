import { createContextBudget } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import {
  captureWorkspaceSnapshot,
  createDiagnosticSnapshot,
  diagnoseSystem,
  diagnoseToolCall,
  exportDiagnosticBundle,
  sanitizeDiagnosticData,
  stableDiagnosticJson,
} from './index.ts'

test('secrets, places and content go, and what is left says how much there was', () => {
  const shared = { state: 'ready' }
  const data = {
    Token: 42,
    inputTokens: 42,
    apiKey: ['a', 'b'],
    note: `It answers to sk-${'a1'.repeat(10)}`,
    cwd: String.raw`C:\Users\ana\shop`,
    prompt: ['Mend it'],
    long: 'é'.repeat(513),
    short: 'e'.repeat(512),
    size: 2n,
    first: shared,
    second: shared,
  }
  expect(sanitizeDiagnosticData(data)).toEqual({
    Token: { redacted: true, reason: 'sensitive-key' },
    inputTokens: 42,
    apiKey: { redacted: true, reason: 'sensitive-key' },
    note: { redacted: true, reason: 'sensitive-value' },
    cwd: '…/shop',
    prompt: [{ redacted: true, bytes: 7, sha256: expect.stringMatching(/^[\da-f]{64}$/) }],
    long: { truncated: true, bytes: 1026, sha256: expect.any(String), preview: 'é'.repeat(128) },
    short: data.short,
    size: '2',
    first: shared,
    second: { redacted: true, reason: 'circular' },
  })
  expect(stableDiagnosticJson({ b: { d: 1, c: [2, 1] }, a: 0 })).toBe('{"a":0,"b":{"c":[2,1],"d":1}}')
})

test('a bundle tells how the repository stands and what fills the context', async () => {
  const workspace = await captureWorkspaceSnapshot({
    root: '/home/ana/shop',
    branch: () => 'main',
    status: async () => 'untracked till.ts',
    mainBranch: () => 'main',
    recentCommits: () => Array.from({ length: 30 }, (_, index) => `abc123${index} Open the shop`),
  })
  const context = createContextBudget(
    [
      { kind: 'activeTurn', reportedTokens: 900, holdsOthers: true },
      { kind: 'tools', text: 'x'.repeat(400), items: [{ name: 'editor', status: 'loaded' }] },
      { kind: 'tools', estimatedTokens: 50, uncertainty: 'high' },
    ],
    { providerId: 'mine' },
  )
  const bundle = exportDiagnosticBundle(createDiagnosticSnapshot({ workspace, context }))
  expect(bundle).not.toContain('/home/ana')
  const { snapshot } = JSON.parse(bundle)
  expect(snapshot.workspace.git).toMatchObject({ root: '…/shop', worktree: '…/shop', status: ['untracked till.ts'] })
  expect(snapshot.workspace.git.recentCommits).toHaveLength(20)
  expect(snapshot.context).toMatchObject({
    estimatedTotalTokens: 900,
    uncertainty: 'none',
    provider: { providerId: 'mine' },
    sections: [{ kind: 'activeTurn' }, { kind: 'tools', estimatedTokens: 150, uncertainty: 'high', itemCount: 1 }],
  })
})

test('a report names the first obstacle on the way, and says what nobody has seen', () => {
  const pass = { status: 'pass', reasonCode: 'here' } as const
  const blocked = { status: 'blocked', reasonCode: 'deferred' } as const
  const promptCache = { providerId: 'mine', strategy: 'pinned', classification: 'stable' as const, sequence: 2 }
  const report = diagnoseToolCall({
    toolName: 'editor',
    stages: { bridge: blocked, executor: blocked, routing: pass },
    promptCache: { ...promptCache, changedSegments: [], accountId: 'ana' } as never,
  })
  expect(report.firstFailure).toEqual({ name: 'executor', stage: blocked })
  expect(report.stages.schema.status).toBe('unknown')
  expect(report.promptCache).toEqual({ ...promptCache, changedSegments: [] })
  expect(diagnoseSystem()).not.toHaveProperty('firstFailure')
  expect(diagnoseSystem({ components: { lsp: blocked } }).firstFailure?.name).toBe('lsp')
})
