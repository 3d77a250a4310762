/*
 * Tests the diagnostics channels from outside, through a whole application world and a server that
 * plays the model's answers. Each test first asks about a session whose agent has not run, then
 * sends a message and asks again, because the tool lists can be seen only once the engine has
 * started. The order of the steps therefore matters, and each test opens a world of its own.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { gitIn } from '../../../test/support/repository.ts'

test('what helpers get tells of changed files and of the context, without keys and places', async () => {
  const { ask, create, invoke, project, server } = await openAgentWorld()
  // An ordinary phrase, so it has to be struck out because it is a stored key, not because it
  // looks like one.
  const apiKey = 'my-own-words-as-a-key'
  await invoke('provider:upsert', { type: 'openai-compatible', name: 'Mine', baseUrl: server.url, apiKey })
  server.play(['Done.'])
  const sessionId = await create()
  // No message has been sent and no usage measured, so uncertainty is high and inputTokens must be
  // absent, not 0.
  const before = await invoke('diagnostics:context', { sessionId, contextUsage: { status: 'unavailable' } })
  expect(before).toMatchObject({ uncertainty: 'high', provider: { uncertainty: 'high' } })
  expect(before.provider).not.toHaveProperty('inputTokens')

  const exportBundle = (status: 'observed' | 'estimated') =>
    invoke('diagnostics:bundle', { sessionId, contextUsage: { status, inputTokens: 321 } })
  // Not every folder has a repository.
  expect(JSON.parse(await exportBundle('estimated')).snapshot.workspace.git).toMatchObject({ branch: 'unknown' })

  gitIn(project, 'init', '--initial-branch=main')
  // The message carries the key and the folder on purpose. Without them, the checks that the
  // bundle contains neither would prove nothing about commits.
  gitIn(project, 'commit', '--allow-empty', '-m', `Open the shop with ${apiKey} in ${project}`)
  writeFileSync(join(project, 'till.ts'), '')
  await ask(sessionId, 'Mend it')
  const bundle = await exportBundle('observed')
  expect(bundle).not.toContain(project)
  expect(bundle).not.toContain(apiKey)
  const { workspace, context } = JSON.parse(bundle).snapshot
  expect(workspace.git.recentCommits).toEqual([expect.stringContaining('Open the shop')])
  expect(workspace.git.status).toContain('untracked till.ts')
  // Relies on the order in which getDiagnosticContext lists its inputs: the active turn, then the
  // tools.
  const [turn, tools] = context.sections
  expect(turn).toMatchObject({ kind: 'activeTurn', estimatedTokens: 321, reportedTokens: 321, uncertainty: 'none' })
  expect(tools.items).toContainEqual({ name: 'read_files', status: 'loaded' })
  expect(context.provider).toMatchObject({ inputTokens: 321, outputTokens: expect.any(Number) })
  // The loaded tools have a text of their own, yet the total stays at 321, because the active turn
  // already holds them.
  expect(context.estimatedTotalTokens).toBe(321)
})

test('people learn how far a tool gets, what the session lacks, and which rules its agent follows', async () => {
  const { ask, create, homeDir, invoke, project, server } = await openAgentWorld()
  server.play(['Done.'])
  const sessionId = await create()
  // The cast lets a test pass a loose object, or none, as the presenter.
  const diagnose = (toolName: string, presenter?: object) =>
    invoke('diagnostics:toolDoctor', { sessionId, toolName, presenter: presenter as never })
  // The agent has not started, so routing is unknown instead of blocked.
  expect((await diagnose('read_files')).stages.routing).toMatchObject({ status: 'unknown' })

  await ask(sessionId, 'Mend it')
  const own = { toolName: 'read_files', registry: 'renderer-tool-presenters', category: 'read', labelKey: 'chat.read' }
  expect(await diagnose('read_files', own)).toMatchObject({
    stages: { executor: { status: 'pass' }, presenter: { reasonCode: 'renderer-presenter-resolved' } },
  })
  const { items } = (
    await invoke('diagnostics:context', { sessionId, contextUsage: { status: 'unavailable' } })
  ).sections.find(({ kind }) => kind === 'tools')!
  // Taken from the session's own list, so the test does not depend on which tools happen to be
  // deferred.
  const deferred = items.find(({ status }) => status === 'deferred')!
  expect((await diagnose(deferred.name)).firstFailure).toMatchObject({ name: 'executor' })
  // The presenter belongs to read_files and does not match here either, but routing comes earlier
  // and is the failure named.
  expect((await diagnose('invented', own)).firstFailure).toMatchObject({ name: 'routing' })

  const diagnoseAll = async () => (await invoke('diagnostics:systemDoctor', { sessionId })).components
  // Asks again until the answer matches, so a service that is still starting does not fail the
  // test at once.
  await expect.poll(diagnoseAll).toMatchObject({
    providers: { status: 'pass', metadata: { modelId: expect.any(String) } },
    backgroundJobs: { status: 'pass', metadata: { total: 0, active: 0 } },
    scheduler: { status: 'pass', reasonCode: 'scheduler-running', metadata: { missedSinceLastStart: 0 } },
  })

  const rules = [
    join(project, '.tarvo', 'rules', 'managed', 'a.md'),
    join(project, 'AGENTS.md'),
    join(homeDir, 'rules', 'b.md'),
  ]
  // The joined ".." gives the folder of each file, which has to exist before the file is written.
  for (const path of rules) {
    mkdirSync(join(path, '..'), { recursive: true })
    writeFileSync(path, 'Be kind.')
  }
  const found = (await invoke('diagnostics:effectiveConfig', { sessionId })).rules
  // The managed rule is written first but expected second, so this checks the order of the answer
  // and not only its content.
  expect(found.map(({ source, precedence }) => [source, precedence])).toEqual([
    ['workspace', 0],
    ['managed', 2],
    ['global', 4],
  ])
})
