import { createTool, type AgentTool, type ToolEffect } from '@loomdesk/engine-shared'
import { expect, test, vi } from 'vitest'
import { scopeAgentTools } from '../tools/agentTools.ts'
import { createBuiltinFamilies, type ToolIndexDescriptor } from '../tools/index.ts'
import { scoreToolDiscovery } from './scoreToolDiscovery.ts'
import { ToolIndex } from './toolIndex.ts'
import type { LateToolFamily, SessionToolFamily } from './toolIndexEntry.ts'
import { createToolSearch } from './toolSearch.ts'

const context = { sessionId: 's', agentId: 'a', iteration: 1 }

function makeTool(name: string, description = '', effects: readonly ToolEffect[] = ['write']): AgentTool {
  const declaration = { owner: 'application', effects } as const
  return createTool({ name, description, inputSchema: {}, declaration, execute: async () => name })
}

function makeFamily(identity: string, tools: readonly AgentTool[]): SessionToolFamily {
  return { identity, category: 'collaboration', tools }
}

function makeLateFamily(identity: string, listTools: LateToolFamily['listTools']): LateToolFamily {
  return { identity, category: 'integration', listTools }
}

const answer = async () => ''

/** An index with its `tool_search`, for an agent that has the built-in tools of the usual families. */
function openIndex(options: Partial<ConstructorParameters<typeof ToolIndex>[0]>, modelId = 'any') {
  const builtin = createBuiltinFamilies({
    cwd: '/',
    providerId: 'any',
    modelId,
    executorOverrides: { notebook: answer, searchHistory: answer },
  })
  const index = new ToolIndex({ builtin, ...options })
  const loaded = new Set(builtin.flatMap(({ isAlwaysLoaded, id }) => (isAlwaysLoaded ? [id] : [])))
  const tool = createToolSearch({
    index,
    isLoaded: ({ name }) => loaded.has(name),
    load: ({ name }) => void loaded.add(name),
  })
  return { index, loaded, search: (input: object) => tool.execute(input, context) }
}

const desktop: ToolIndexDescriptor = {
  id: 'desktop',
  description: 'Drives other applications.',
  category: 'desktop',
  permissions: ['desktop.read'],
  headlessToolNames: ['desktop_click'],
  aliases: ['Mouse'],
  keywords: ['computer', 'use'],
}

test.each([
  ['', 0],
  ['mouse', 0],
  ['desk', 1],
  ['top', 2],
  ['click', 2],
  ['computer use', 3],
  ['clicks computer', 3],
  ['other applications', 4],
  ['click application', 4],
  ['computer_use', undefined],
  ['weather', undefined],
  ['weather computer', undefined],
])('a search for "%s" ranks the desktop tools %s', (query, rank) => {
  expect(scoreToolDiscovery(desktop, query)).toBe(rank)
})

test('an agent finds a tool among many by what it wants to do, page by page, and loads it by name', async () => {
  const others = Array.from({ length: 1200 }, (_, index) => makeTool(`board_${index}`, 'Draws a board.'))
  const tracker = makeFamily('tracker', [makeTool('create_issue', 'Creates an issue.'), makeTool('post_comment')])
  const { search, loaded } = openIndex({ families: [makeFamily('boards', others), tracker] })
  await expect(search({ query: 'new issues' })).resolves.toMatchObject({ tools: [{ name: 'create_issue' }] })
  await expect(search({ query: 'send comment' })).resolves.toMatchObject({ tools: [{ name: 'post_comment' }] })
  await expect(search({ query: 'weather  forecast' })).resolves.toMatchObject({ tools: [], totalMatches: 0 })

  const names: unknown[] = []
  for (let offset: number | null = 0; offset !== null;) {
    const page = (await search({ query: 'boards', limit: 100, offset })) as {
      tools: { name: string }[]
      totalMatches: number
      nextOffset: number | null
    }
    expect(page.tools.length).toBeLessThanOrEqual(32)
    expect(page.totalMatches).toBe(1200)
    names.push(...page.tools.map(({ name }) => name))
    offset = page.nextOffset
  }
  expect(names).toStrictEqual(others.map(({ name }) => name))

  await expect(search({ query: 'issue', load: true })).resolves.toHaveProperty('note')
  expect(loaded).not.toContain('create_issue')
  const entry = { name: 'create_issue', source: 'session', identity: 'tracker', loaded: true }
  await expect(search({ name: 'Create_Issue ', load: true })).resolves.toMatchObject({
    loaded: ['create_issue'],
    tools: [{ ...entry, permissions: ['workspace.read', 'workspace.write'] }],
  })
  await expect(search({ name: 'create_issue', load: true })).resolves.toMatchObject({ alreadyLoaded: true })
  await expect(search({ name: 'tracker', load: true })).rejects.toThrow(
    'Ambiguous deferred tool "tracker" resolves to create_issue, post_comment.',
  )
  await expect(search({ name: 'fly', load: true })).rejects.toThrow('Deferred tool "fly" is unavailable or disabled.')
})

test.each([
  ['any', 'notebooks', { name: 'workspace_notebook', loaded: false }],
  ['any', 'search_codebase', { name: 'search', headlessToolNames: ['search_codebase', 'glob', 'search_history'] }],
  ['any', 'apply_patch', { name: 'editor', headlessToolNames: ['editor'], loaded: true }],
  ['gpt-6', 'editor', { name: 'editor', headlessToolNames: ['apply_patch'], loaded: true }],
])('built-in tools are found as a family, as the model %s knows it: %s', async (modelId, query, entry) => {
  const { search } = openIndex({}, modelId)
  await expect(search({ query })).resolves.toMatchObject({ tools: [entry] })
})

test('whoever comes late, fails or takes a name of others costs the search nothing but their own tools', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const of = (owner: `mcp:${string}`, name: string) => ({ ...makeTool(name), declaration: { owner } })
  const { search } = openIndex({
    families: [makeFamily('tracker', [makeTool('create_issue')])],
    listLate: () => [
      makeLateFamily('mcp:web', async () => [
        of('mcp:web', 'Editor'),
        of('mcp:web', 'create_issue'),
        of('mcp:web', 'web_issues'),
      ]),
      makeLateFamily('mcp:broken', () => Promise.reject(new Error('Not found: uvx'))),
      makeLateFamily('mcp:slow', () => new Promise(() => {})),
    ],
  })
  const found = search({ query: 'issue' })
  await vi.advanceTimersByTimeAsync(2_000)
  vi.useRealTimers()
  await expect(found).resolves.toMatchObject({
    tools: [
      { name: 'create_issue', source: 'session' },
      { name: 'web_issues', source: 'mcp', identity: 'mcp:web' },
    ],
    problems: [
      'Ambiguous deferred tool "Editor" (executable name) is claimed by core:editor and mcp:mcp:web.',
      'Ambiguous deferred tool "create_issue" (executable name) is claimed by session:tracker and mcp:mcp:web.',
      'The tools of "mcp:broken" are missing: Not found: uvx',
      'The tools of "mcp:slow" are missing: It has not answered yet.',
    ],
  })
})

test('of two owners whose names differ in letter case alone, no one gets the tools of the other', async () => {
  const families = ['GitHub', 'github'].map((server) =>
    makeLateFamily(`mcp:${server}`, async () => [
      { ...makeTool(`${server}__search`), declaration: { owner: `mcp:${server}` } },
    ]),
  )
  const { search } = openIndex({ listLate: () => families })
  await expect(search({ name: 'github__search ', load: true })).rejects.toThrow(
    'claimed by mcp:mcp:GitHub and mcp:mcp:github.',
  )
  await expect(search({ name: 'GitHub__search', load: true })).resolves.toMatchObject({ loaded: ['GitHub__search'] })
})

test("two of the application's own subjects cannot share a name", () => {
  const families = [makeFamily('one', [makeTool('add')]), makeFamily('two', [makeTool('Add')])]
  expect(() => openIndex({ families })).toThrow('(executable name) is claimed by session:one and session:two.')
  const twice = [makeFamily('one', [makeTool('add'), makeTool('add')])]
  expect(() => openIndex({ families: twice })).toThrow('Session tool "add" is constructed more than once.')
})

test('an agent that may only read finds and loads nothing that writes', async () => {
  const tools = [
    makeTool('list_notes', '', ['read']),
    makeTool('add_note'),
    { ...makeTool('note'), declaration: undefined },
  ]
  const { search } = openIndex({
    families: [makeFamily('notes', tools)],
    limit: (all) => scopeAgentTools(all, { readOnly: true }, '/'),
  })
  await expect(search({ query: 'note' })).resolves.toMatchObject({ tools: [{ name: 'list_notes' }] })
  for (const name of ['add_note', 'note', 'workspace_notebook', 'editor']) {
    await expect(search({ name, load: true })).rejects.toThrow('unavailable or disabled')
  }
})
