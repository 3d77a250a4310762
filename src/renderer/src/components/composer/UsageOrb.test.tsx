/*
 * Renders the orb with made-up settings and a bridge that answers in place of the main process,
 * then checks what people can see and which values go back through the setters. The setters only
 * record or ignore what they get, so the settings change only when a test renders again. An answer
 * given as a function is worked out at each request, which lets a test change it midway.
 */
import type { LimitEntry, UsageOverview } from '@loomdesk/ipc/areas/usage'
import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import { UsageOrb } from './UsageOrb.tsx'

const nothing: UsageOverview = { metricsEnabled: false, month: '2027-01', providers: [], models: [], limits: [] }

/**
 * Keeps the numbers in step: 80 percent becomes 800 used of 1000. The orb reads maxUsedPercent,
 * while the panel's details come from the entry, so both have to be filled.
 */
function withLimit(account: string, usedPercent: number): UsageOverview {
  const entry: LimitEntry = {
    scope: 'engine',
    provider: 'groq',
    account,
    capturedAt: '2027-01-01T12:00:00Z',
    windows: [{ id: 'requests', unit: 'requests', limit: 1000, used: usedPercent * 10, usedPercent }],
  }
  return { ...nothing, limits: [entry], maxUsedPercent: usedPercent }
}

const ignore = () => {}

/**
 * Returns a function that renders again with more changes. Those are laid over the first settings,
 * not over the previous update, so a later call must repeat what should still hold.
 */
function show(changed: Partial<ComposerSettings> = {}) {
  const settings: ComposerSettings = {
    sessionId: 's1',
    accountId: 'work',
    providerId: 'work',
    mode: 'ask',
    effort: {},
    fastMode: false,
    spentUsd: 0.42,
    ultraMode: false,
    error: null,
    setMode: ignore,
    setModel: ignore,
    setEffort: ignore,
    setFastMode: ignore,
    setSpendLimit: ignore,
    setContextWindow: ignore,
    setUltraMode: ignore,
  }
  const { rerender } = render(<UsageOrb settings={{ ...settings, ...changed }} />)
  return (more: Partial<ComposerSettings>) => rerender(<UsageOrb settings={{ ...settings, ...changed, ...more }} />)
}

test('the limits of another account are gone at once, and the new one’s come', async () => {
  // Read by the answer below at each request, so a new value counts from the next request on.
  let overview = withLimit('work', 92)
  bridge.answer({ 'usage:overview': () => overview })
  const update = show()
  await screen.findByRole('button', { name: 'Usage: 92% of a limit' })
  // The main process has not heard of the choice yet, and would answer for the account before.
  update({ providerId: 'home' })
  // Checked without waiting, since 92% must be gone in the very render that brings the new
  // provider. The account is still 'work', so the key is unchanged and it is the comparison of the
  // two ids that hides the value.
  expect(screen.getByRole('button').getAttribute('aria-label')).toBe('Usage')
  // Has to come before the update: the new account id changes the key, the orb mounts afresh and
  // reads the limits again.
  overview = withLimit('home', 10)
  update({ providerId: 'home', accountId: 'home' })
  await screen.findByRole('button', { name: 'Usage: 10% of a limit' })
})

test('the panel tells what the session took, and takes an amount as the limit when it closes', async () => {
  const limits: (number | undefined)[] = []
  // Carries no tokens or cost, which the answer below adds: 1500 in and 500 out make the 2.0k of
  // the panel.
  const turn = { startedAt: 0, endedAt: 0, durationMs: 0, provider: 'groq', model: 'm', messageCount: 2 }
  bridge.answer({
    'usage:overview': withLimit('work', 80),
    'session:readTurns': [{ ...turn, end: 'done', tokensIn: 1500, tokensOut: 500, costUsd: 0.42 }],
  })
  show({ setSpendLimit: (usd) => void limits.push(usd) })
  const orb = await screen.findByRole('button', { name: 'Usage: 80% of a limit' })
  await userEvent.click(orb)
  await screen.findByText('2.0k tok')
  // This amount comes from spentUsd in the settings. The turn's own cost only lets the panel know
  // that there is a price.
  screen.getByText('$0.420')
  screen.getByText('800 / 1.0k')
  const field = screen.getByRole('textbox', { name: 'Spend limit' })
  // Zero is no valid limit, so closing with it must save nothing.
  await userEvent.type(field, '0{Escape}')
  await userEvent.click(orb)
  // The field starts empty again, as the settings never took a limit. The comma is read as a
  // decimal sign.
  await userEvent.type(screen.getByRole('textbox', { name: 'Spend limit' }), '1,5{Escape}')
  // A single entry shows both that 1,5 became 1.5 and that the 0 before it was dropped.
  expect(limits).toEqual([1.5])
})

test('the panel tells how full the context is, and lets people limit it to sizes of their own', async () => {
  const limits: (number | undefined)[] = []
  const option = { providerId: 'work', providerName: 'Work', alias: 'W', modelId: 'atlas', label: 'Atlas' }
  const overrides: unknown[] = []
  bridge.answer({
    'usage:overview': nothing,
    'session:readTurns': [],
    'provider:allModelOptions': [{ ...option, contextWindow: 200_000 }],
    'config:get': {},
    'config:set': ({ value }) => void overrides.push(value),
  })
  // The session's limit of 100,000 is half of the model's 200,000, and the share in use is
  // measured against the limit: 25,000 of 100,000 is 25%.
  show({ modelId: 'atlas', contextWindow: 100_000, setContextWindow: (tokens) => void limits.push(tokens) })
  const orb = screen.getByRole('button', { name: 'Usage' })
  await userEvent.click(orb)
  const tokens = { inputTokens: 25_000, outputTokens: 0, totalInputTokens: 25_000, totalOutputTokens: 0 }
  const event = { type: 'usage', contextTokens: 25_000, ...tokens } as const
  const payload = { type: 'agent_event', payload: { sessionId: 's1', event } } as const
  // The use of the context arrives as a session event, not as an answer to a request.
  bridge.play({ kind: 'session-event', sessionId: 's1', payload })
  await screen.findByText('25.0k / 100.0k (25%)')
  const sizes = screen.getByRole('combobox')
  await userEvent.selectOptions(sizes, 'Low: 50.0k tokens')
  await userEvent.selectOptions(sizes, 'All: 200.0k tokens')
  // Taking the whole window is passed on as undefined, meaning no limit, and not as 200,000.
  expect(limits).toEqual([50_000, undefined])

  await userEvent.selectOptions(sizes, 'Change the sizes…')
  const medium = screen.getByRole('textbox', { name: 'Medium' })
  await userEvent.clear(medium)
  // Below the low size of 50,000, so the sizes would no longer rise. The dialog has to refuse it
  // and stay open.
  await userEvent.type(medium, '40000')
  await userEvent.click(screen.getByRole('button', { name: 'Save' }))
  screen.getByText(/larger than the one before/)
  await userEvent.clear(medium)
  // Here the dot groups thousands: 80,000, not 80.
  await userEvent.type(medium, '80.000')
  await userEvent.click(screen.getByRole('button', { name: 'Save' }))
  expect(screen.queryByRole('dialog')).toBeNull()
  // The session's limit follows the new medium size, besides the sizes being stored for the model.
  expect(limits.at(-1)).toBe(80_000)
  // Storing goes over the bridge and may end after the dialog has closed, hence the wait. Low and
  // high are written along with the changed medium.
  await vi.waitFor(() => expect(overrides).toEqual([{ atlas: { low: 50_000, medium: 80_000, high: 150_000 } }]))
})

test('the details say which rules the agent follows, and how far its tools get, and stay in sight', async () => {
  const pass = { status: 'pass', reasonCode: 'here' } as const
  const unknown = { status: 'unknown', reasonCode: 'not-observed' } as const
  const asked: unknown[] = []
  // The answer about the rules reads this at each request, so the second opening can be told from
  // the first.
  let file = 'AGENTS.md'
  bridge.answer({
    'usage:overview': nothing,
    'session:readTurns': [],
    'provider:allModelOptions': [],
    'config:get': {},
    'diagnostics:context': {
      estimatedTotalTokens: 900,
      uncertainty: 'low',
      provider: { usageBySource: [], uncertainty: 'none' },
      sections: [
        {
          kind: 'tools',
          estimatedTokens: 900,
          uncertainty: 'low',
          itemCount: 1,
          items: [{ name: 'read_files', status: 'loaded' }],
        },
      ],
    },
    'diagnostics:systemDoctor': {
      kind: 'system-doctor',
      components: { providers: pass, scheduler: unknown } as never,
    },
    'diagnostics:effectiveConfig': () => ({
      rules: [
        {
          name: file,
          path: '/shop/AGENTS.md',
          ofProject: true,
          disabled: false,
          source: 'workspace',
          precedence: 0,
        },
      ],
    }),
    'diagnostics:toolDoctor'(request) {
      asked.push(request)
      return { kind: 'tool-doctor', toolName: 'read_files', stages: { routing: pass, bridge: unknown } as never }
    },
  })
  show({ modelId: 'atlas' })
  await userEvent.click(screen.getByRole('button', { name: 'Usage' }))
  await userEvent.click(screen.getByRole('button', { name: 'Show context details' }))
  await screen.findByText('AGENTS.md')
  // The scheduler's state is unknown in the answer, and the details leave it out.
  expect(screen.queryByText('Scheduled work')).toBeNull()
  await userEvent.selectOptions(screen.getByRole('combobox', { name: 'Check a tool…' }), 'read files')
  await screen.findByText('The agent knows it')
  // People see the name with a space, but the request must carry the tool's real name.
  expect(asked).toMatchObject([{ toolName: 'read_files', presenter: { toolName: 'read_files' } }])
  screen.getByText('not known')

  await userEvent.keyboard('{Escape}')
  file = 'CLAUDE.md'
  await userEvent.click(screen.getByRole('button', { name: 'Usage' }))
  // Nobody clicked to show the details this time: the orb keeps that state outside the popover.
  // The new name proves that the rules were asked for again.
  await screen.findByText('CLAUDE.md')
  // The result of the tool check lived in the closed panel and is gone with it.
  expect(screen.queryByText('The agent knows it')).toBeNull()
})
