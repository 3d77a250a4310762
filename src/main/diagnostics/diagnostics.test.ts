import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { gitIn } from '../../../test/support/repository.ts'

test('what helpers get tells of changed files and of the context, without keys and places', async () => {
  const { ask, create, invoke, project, server } = await openAgentWorld()
  const apiKey = 'my-own-words-as-a-key'
  await invoke('provider:upsert', { type: 'openai-compatible', name: 'Mine', baseUrl: server.url, apiKey })
  server.play(['Done.'])
  const sessionId = await create()
  const before = await invoke('diagnostics:context', { sessionId, contextUsage: { status: 'unavailable' } })
  expect(before).toMatchObject({ uncertainty: 'high', provider: { uncertainty: 'high' } })
  expect(before.provider).not.toHaveProperty('inputTokens')

  const exportBundle = (status: 'observed' | 'estimated') =>
    invoke('diagnostics:bundle', { sessionId, contextUsage: { status, inputTokens: 321 } })
  // Not every folder has a repository.
  expect(JSON.parse(await exportBundle('estimated')).snapshot.workspace.git).toMatchObject({ branch: 'unknown' })

  gitIn(project, 'init', '--initial-branch=main')
  gitIn(project, 'commit', '--allow-empty', '-m', `Open the shop with ${apiKey} in ${project}`)
  writeFileSync(join(project, 'till.ts'), '')
  await ask(sessionId, 'Mend it')
  const bundle = await exportBundle('observed')
  expect(bundle).not.toContain(project)
  expect(bundle).not.toContain(apiKey)
  const { workspace, context } = JSON.parse(bundle).snapshot
  expect(workspace.git.recentCommits).toEqual([expect.stringContaining('Open the shop')])
  expect(workspace.git.status).toContain('untracked till.ts')
  const [turn, tools] = context.sections
  expect(turn).toMatchObject({ kind: 'activeTurn', estimatedTokens: 321, reportedTokens: 321, uncertainty: 'none' })
  expect(tools.items).toContainEqual({ name: 'read_files', status: 'loaded' })
  expect(context.provider).toMatchObject({ inputTokens: 321, outputTokens: expect.any(Number) })
  expect(context.estimatedTotalTokens).toBe(321)
})
