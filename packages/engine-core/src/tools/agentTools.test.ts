/*
 * Checks how tools are narrowed for a sub-agent and matched for a configured one. The tools are
 * stubs with real declarations, so a call that passes the scope check ends in "Done." and a
 * refused one rejects. Before each test, a folder gets `src` and two links that lead out of it,
 * because the checks resolve real paths on disk.
 */
import { mkdir, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { AgentTool } from '@loomdesk/engine-shared'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { declareBuiltinTool } from './toolFamilies.ts'
import { filterToolsForConfiguredAgent, scopeAgentTools } from './agentTools.ts'

const createTestTool = (name: string): AgentTool => ({
  name,
  declaration: declareBuiltinTool(name, '/'),
  description: '',
  inputSchema: { type: 'object' },
  execute: async () => 'Done.',
})
const tools = ['read_files', 'editor', 'apply_patch', 'run_commands', 'skills'].map(createTestTool)
const namesOf = (list: readonly AgentTool[]) => list.map((tool) => tool.name)

let root: string

beforeEach(async () => {
  root = useFolder()
  await mkdir(join(root, 'src'))
  // This link tests a scope that leaves the workspace; the next one tests a file that leaves an
  // owned folder from within.
  await symlink(tmpdir(), join(root, 'out'))
  await symlink(tmpdir(), join(root, 'src', 'out'))
})

test('a sub-agent writes only what it owns', async () => {
  const scoped = scopeAgentTools(tools, { ownedPaths: ['src'] }, root)
  expect(namesOf(scoped)).toStrictEqual(['read_files', 'editor'])
  // The editor stands at index 1, as the line above has just proven.
  const edit = async (path: unknown) => scoped[1]?.execute({ path }, { sessionId: 's', agentId: 'a', iteration: 1 })
  await expect(edit('src/a.ts')).resolves.toBe('Done.')
  await expect(edit(undefined)).rejects.toThrow('Scoped edit requires a file path.')
  // Four ways out: a folder whose name merely begins with "src", a step up with "..", a link
  // inside the owned folder, and an absolute path.
  for (const path of ['srcx/a.ts', 'src/../b.ts', 'src/out/a.ts', join(tmpdir(), 'a.ts')]) {
    await expect(edit(path)).rejects.toThrow(`File is outside the agent write scope: ${path}`)
  }
})

test('what a sub-agent owns is found from the folder in which it works', async () => {
  const link = join(root, 'link')
  await symlink(root, link)
  const [, editor] = scopeAgentTools(tools, { ownedPaths: ['src'] }, link)
  const context = { sessionId: 's', agentId: 'a', iteration: 1 }
  await expect(editor?.execute({ path: 'src/a.ts' }, context)).resolves.toBe('Done.')
  // In a folder named "w", this path means `w/src/a.ts` when read from the real folder, which is
  // owned, but `w/w/src/a.ts` when read from the link. The second reading must count.
  const elsewhere = { path: `../${basename(root)}/src/a.ts` }
  await expect(editor?.execute(elsewhere, context)).rejects.toThrow('outside the agent write scope')
})

test('a read-only sub-agent cannot write at all', () => {
  // `readOnly` wins over owned paths. The two calls below have no workspace and still succeed,
  // since paths are resolved only for a list that is not empty.
  expect(namesOf(scopeAgentTools(tools, { readOnly: true, ownedPaths: ['src'] }, root))).toStrictEqual(['read_files'])
  expect(namesOf(scopeAgentTools(tools, { ownedPaths: [] }, undefined))).toStrictEqual(['read_files'])
  expect(scopeAgentTools(tools, {}, undefined)).toStrictEqual(tools)
})

// The first three are refused by their text alone. "out/x" looks harmless and fails only once its
// link is resolved.
test.each([
  ['../x', 'Invalid agent write scope: ../x'],
  ['C:x', 'Invalid agent write scope: C:x'],
  ['/x', 'Invalid agent write scope: /x'],
  ['out/x', 'Agent write scope escapes its workspace: out/x'],
])('nobody owns %s', (path, message) => {
  // One bad path fails the whole call, although "src" beside it is valid.
  expect(() => scopeAgentTools(tools, { ownedPaths: ['src', path] }, root)).toThrow(message)
})

test('a configured agent has the tools that it declares, and edits with the tool of its model', () => {
  // "Editor" still finds `apply_patch`, because both names are reduced to the same one before they
  // are compared. `skills` comes along because the agent has a list of skills, even an empty one.
  const patching = tools.filter((tool) => tool.name !== 'editor')
  expect(namesOf(filterToolsForConfiguredAgent(patching, { tools: ['Editor'], skills: [] }))).toStrictEqual([
    'apply_patch',
    'skills',
  ])
  expect(filterToolsForConfiguredAgent(tools, {})).toStrictEqual(tools)
})
