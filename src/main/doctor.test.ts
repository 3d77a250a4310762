/*
 * Checks what a whole test application reports as problems over "system:doctor", and that each
 * problem goes away once it is mended. Around that, it tests how a damaged safe mode affects new
 * sessions and how commandAvailable judges a program.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openAgentWorld } from '../../test/support/agentWorld.ts'
import { openApplication } from '../../test/support/openApplication.ts'
import { openTestBase } from '../../test/support/serviceBase.ts'
import { commandAvailable } from './system/index.ts'

async function open(settings: object) {
  const { invoke, close } = await openApplication(openTestBase({ settings }))
  onTestFinished(close)
  const listProblems = async () =>
    (await invoke('system:doctor')).filter(({ state }) => state === 'error').map(({ id, action }) => [id, action])
  return { invoke, listProblems }
}

test('whoever has no git and no provider learns of these two, and how to get them', async () => {
  const { invoke, listProblems } = await open({})
  vi.stubEnv('PATH', join('/', 'nowhere'))
  // Restores PATH even when an expectation fails before the call further down, which the second
  // half of the test needs.
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await listProblems()).toEqual([
    ['providers', 'openProviderSettings'],
    ['git', 'installGit'],
  ])
  vi.unstubAllEnvs()
  await invoke('provider:upsert', { type: 'openai-compatible', name: 'Mine', baseUrl: 'http://127.0.0.1:1' })
  // An empty list also requires a git on the real PATH of the machine that runs the tests.
  expect(await listProblems()).toEqual([])
})

test('a damaged safe mode is a problem until it is written anew', async () => {
  // Switched off and yet isolating something is a contradiction, the same one that the setter
  // refuses below.
  const { invoke, listProblems } = await open({ 'support.safeMode': { enabled: false, isolated: ['plugins'] } })
  expect(await listProblems()).toContainEqual(['safe-mode', 'turnOffSafeMode'])
  await expect(invoke('system:safeModeSet', { enabled: false, isolated: ['project'] })).rejects.toThrow(
    'Disabled safe mode cannot retain isolated components',
  )
  // The component is named twice on purpose: the answer must hold it once.
  const chosen = { enabled: true, isolated: ['plugins' as const, 'plugins' as const] }
  expect(await invoke('system:safeModeSet', chosen)).toEqual({ enabled: true, isolated: ['plugins'] })
  expect(await listProblems()).not.toContainEqual(['safe-mode', 'turnOffSafeMode'])
})

test('with a damaged safe mode, sessions start without what a project brings, until one press mends it', async () => {
  const { project, server, create, ask, asked, invoke } = await openAgentWorld({ 'support.safeMode': 'on' })
  writeFileSync(join(project, 'AGENTS.md'), 'Use tabs.')
  server.play(['Hi.', 'Hi.'])
  await ask(await create(), 'Hello')
  await invoke('system:safeModeSet', { enabled: false, isolated: [] })
  await ask(await create(), 'Hello')
  // One entry for each session: the text of AGENTS.md is missing while the setting is damaged and
  // present after the mending.
  expect(asked().map(({ body }) => JSON.stringify(body).includes('Use tabs.'))).toEqual([false, true])
})

test('a program that says nothing of itself is there all the same', async () => {
  expect(await commandAvailable(process.execPath, ['-e', ''])).toEqual({
    ok: true,
    detail: `${process.execPath} available`,
  })
  // Starting is not enough: an exit code other than zero makes the program count as unavailable.
  expect(await commandAvailable(process.execPath, ['-e', 'process.exit(3)'])).toMatchObject({ ok: false })
})
