import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { TelemetryEvent } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { buildTelemetryAgentIdentity, extractSkillNameFromToolInput, resolveUsageAgentKey } from './agentIdentity.ts'
import { resolveCoreDistinctId } from './distinctId.ts'
import { emitWorkspaceLifecycleTelemetry } from './sessionTelemetry.ts'
import { TelemetryLoggerSink } from './telemetryLoggerSink.ts'

test('an installation keeps its id, which does not tell which machine it is', async () => {
  const sessionsDir = join(useFolder(), 'sessions')
  const resolve = (explicit?: string, machineId = '') =>
    resolveCoreDistinctId(explicit, sessionsDir, async () => machineId)
  const generated = await resolve(' ')
  expect(generated).toMatch(/^tv-[\w-]{21}$/)
  await expect(resolve()).resolves.toBe(generated)
  await expect(resolve(' mine ')).resolves.toBe('mine')
  const digest = await resolve(undefined, 'a1b2\n')
  expect(digest).toMatch(/^[\da-f]{64}$/)
  await expect(resolve(undefined, 'a1b2')).resolves.toBe(digest)

  const unwritable = join(useFolder(), 'file')
  mkdirSync(join(unwritable, 'distinct-id'), { recursive: true })
  await expect(resolveCoreDistinctId(undefined, unwritable, () => Promise.reject(new Error('none')))).resolves.toMatch(
    /^tv-/,
  )
})

test.each([
  [{ agentId: ' ', parentAgentId: 'p' }, undefined],
  [
    { agentId: ' a ', squadId: '' },
    { agentId: 'a', agentKind: 'root', isSubagent: false },
  ],
  [
    { agentId: 'a', parentAgentId: 'p' },
    { agentId: 'a', agentKind: 'subagent', isSubagent: true, parentAgentId: 'p', createdByAgentId: 'p' },
  ],
  [
    { agentId: 'a', parentAgentId: 'p', createdByAgentId: 'c', squadRole: 'lead' as const },
    {
      agentId: 'a',
      agentKind: 'squad_lead',
      isSubagent: true,
      parentAgentId: 'p',
      createdByAgentId: 'c',
      squadRole: 'lead',
    },
  ],
])('the agent %o is told as %o', (context, identity) => {
  expect(buildTelemetryAgentIdentity(context)).toStrictEqual(identity)
})

test('usage is added up for the agent that is known best', () => {
  const eventMetadata = { agentId: 'event', conversationId: 'talk' }
  const overrides = { agentId: 'own', squadAgentId: 'mate' }
  const keys = [true, false].map((isPrimaryAgentEvent) => [
    resolveUsageAgentKey({ isPrimaryAgentEvent, overrides, eventMetadata }),
    resolveUsageAgentKey({ isPrimaryAgentEvent, overrides: { agentId: ' ' }, eventMetadata }),
    resolveUsageAgentKey({ isPrimaryAgentEvent }),
  ])
  expect(keys).toStrictEqual([
    ['own', 'event', 'root'],
    ['mate', 'event', 'unknown'],
  ])
  expect(extractSkillNameFromToolInput({ skill_name: ' deploy ', skillName: 'other' })).toBe('deploy')
  expect(extractSkillNameFromToolInput({ skill: 1, skillName: 'other' })).toBeUndefined()
})

test('a workspace is reported once, and its first failure as well', () => {
  const captured: string[] = []
  const telemetry = { capture: ({ event }: TelemetryEvent) => void captured.push(event) }
  const workspace = { rootPath: useFolder(), durationMs: 1, vcsType: 'git' as const }
  const initError = { message: 'git is broken', errorType: 'GitError' }
  for (const error of [undefined, undefined, initError, initError]) {
    emitWorkspaceLifecycleTelemetry(telemetry, { ...workspace, initError: error })
  }
  expect(captured).toStrictEqual(['workspace.initialized', 'workspace.init_error'])
})

test('a sink that is off writes only what is required', () => {
  const lines: unknown[] = []
  const write = (message: string) => void lines.push(message)
  let enabled = false
  const sink = new TelemetryLoggerSink({ logger: { debug: write, log: write }, enabled: () => enabled })
  const emitAll = () => {
    sink.emit('a', { token: 'secret' })
    sink.emitRequired('b')
    sink.recordCounter({ name: 'c', value: 1 })
    sink.recordGauge({ name: 'd', value: 1, required: true })
  }
  emitAll()
  expect(lines.splice(0)).toStrictEqual(['telemetry.required_event', 'telemetry.metric'])
  enabled = true
  emitAll()
  expect(lines).toHaveLength(4)
})
