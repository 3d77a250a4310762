/*
 * Runs the document tools as an agent would, from the approval check to the files on the disk.
 * `openCopy` sets up a project, a session in auto mode in a worktree of it, and a `call` that
 * stands for one tool call. The tests change files behind the agent's back through `repository`,
 * then look at the answers, the refusals and the project's `docs` folder.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describeToolCall } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'
import type { World } from '../world/index.ts'
import { openDocuments } from './index.ts'

/** What the tests look at. */
interface Answer {
  path: string
  content: string
  digest?: string
  nextStart?: number
}

/** The tools of an agent in auto mode that works in a copy of the project. */
async function openCopy(files: (project: string) => Readonly<Record<string, string>>) {
  // Filled in when `openMore` runs; `call` needs its approvals later.
  let world: World | undefined
  // No project can be found, so the session falls back on the documents of its folder.
  const projects = { readProject: async () => ({ ok: false, error: 'not_found' }) as const, findCopy: () => undefined }
  const opened = await openAgentWorld(
    {},
    {
      openMore(needs) {
        world = needs
        return { documents: openDocuments({ ...needs, projects }) }
      },
    },
  )
  // The files come from a function because a rule may have to name the project's path, which is
  // known only now.
  const repository = createRepository(opened.project, files(opened.project))
  const { id: sessionId, workspaceRoot } = await opened.invoke('session:create', {
    projectPath: opened.project,
    environmentId: 'local',
    mode: 'auto',
    createWorktree: true,
    worktreeBranch: 'loom/copy',
    ...MODEL,
  })
  const tools = opened.sessions.subjectTools.list(sessionId)
  /** Fails where the agent would have to ask first. */
  async function call(name: string, input: object = {}): Promise<Answer> {
    const tool = tools.find((one) => one.name === name)!
    const facts = describeToolCall(tool.declaration, input)
    const isAllowed = world!.approvals.isToolCallAllowed({ sessionId, toolName: name, input, facts })
    if (!isAllowed) throw new Error('It would have to ask.')
    // No approval is passed on, so the tool's own access check applies in full.
    return (await tool.execute(input, { sessionId, agentId: 'main', iteration: 1 })) as Answer
  }
  return { ...opened, repository, sessionId, workspaceRoot, call, docs: join(opened.project, 'docs') }
}

test('an agent in a copy shares the documents of the project, and the rules of the project hold there', async () => {
  // The rule names the path of the project, not that of the worktree in which the agent works.
  const { ask, asked, call, docs, repository, server, sessionId, workspaceRoot } = await openCopy((project) => ({
    '.tarvo/permissions.json': JSON.stringify({ reglas: [`denegar Todo(${project}/docs/private/**)`] }),
    'docs/plan.md': 'The needle',
    'docs/private/pay.md': 'Another needle',
    'docs/private/pay.xlsx': '',
  }))
  // An array has to match in length too, so this also proves that `private` is left out of the
  // list. The same goes for the search below, where "Another needle" would match.
  expect(await call('documents_list')).toMatchObject([{ path: 'plan.md', digest: expect.any(String) }])
  expect(await call('documents_search', { query: 'NEEDLE' })).toEqual([
    { path: 'plan.md', line: 1, fragment: 'The needle' },
  ])
  for (const [tool, input] of [
    ['documents_read', { path: 'private/pay.md' }],
    ['documents_read_excel', { path: 'private/pay.xlsx' }],
    ['documents_write', { path: 'private/new.md', content: '' }],
    ['documents_move', { fromPath: 'private/pay.md', toPath: 'pay.md' }],
    ['documents_move', { fromPath: 'private', toPath: 'public' }],
  ] as const) {
    // The refusal may come from `call` or from the tool itself, so either text will do.
    await expect(call(tool, input)).rejects.toThrow(/have to ask|may not change/)
  }
  await call('documents_write', { path: 'new.md', content: 'new' })
  expect(readFileSync(join(docs, 'new.md'), 'utf8')).toBe('new')
  // The worktree has a `docs` folder of its own path, and the new file must not land there.
  expect(existsSync(join(workspaceRoot, 'docs', 'new.md'))).toBe(false)
  expect(repository.git('status', '--short')).toBe('?? docs/new.md')

  // Written after the session was created, yet the next request to the model has to carry it.
  repository.write({ 'docs/loom-index.md': '## `plan.md`' })
  server.play({ Hello: ['Hi.'] })
  await ask(sessionId, 'Hello')
  expect(JSON.stringify(asked().at(-1)!.body)).toContain('## `plan.md`')
})

test('an agent never writes over what it has not read, nor cuts what it has', async () => {
  // 150,000 characters of one byte each, so `length` can be compared with `bytes` below.
  const long = 'line\n'.repeat(30_000)
  const { call, repository, docs } = await openCopy(() => ({ 'docs/a.md': 'hola mundo', 'docs/long.md': long }))
  const { digest } = await call('documents_read', { path: 'a.md' })
  repository.write({ 'docs/a.md': 'hola a todos' })
  // In "hola mundo", 5 to 10 is "mundo". The file now holds another text, so these positions are
  // out of date.
  const patches = [{ start: 5, end: 10, text: 'LoomDesk' }]
  await expect(call('documents_patch', { path: 'a.md', patches })).rejects.toThrow('cambió desde la lectura')
  await expect(call('documents_write', { path: 'a.md', content: 'x', expectedDigest: digest })).rejects.toThrow(
    'cambió',
  )
  // `documents_write` does not fall back on what was read earlier: the digest has to be given.
  await expect(call('documents_write', { path: 'a.md', content: 'x' })).rejects.toThrow('requiere expectedDigest')
  await call('documents_read', { path: 'a.md' })
  // The new reading makes a patch possible again: 0 to 4 is "hola", which becomes "adiós".
  await call('documents_patch', { path: 'a.md', patches: [{ start: 0, end: 4, text: 'adiós' }] })
  expect(readFileSync(join(docs, 'a.md'), 'utf8')).toBe('adiós a todos')

  const first = await call('documents_read', { path: 'long.md' })
  expect(first).toMatchObject({ truncated: true, bytes: long.length })
  // Without a digest, the agent cannot replace a text that it knows in part.
  expect(first).not.toHaveProperty('digest')
  expect(await call('documents_list')).toMatchObject([
    { name: 'a.md', digest: expect.any(String) },
    expect.not.objectContaining({ digest: expect.anything() }),
  ])
  const second = await call('documents_read', { path: 'long.md', start: first.nextStart })
  // The two parts joined must be the beginning of the text, so there is neither a gap nor an
  // overlap at `nextStart`.
  expect(long.startsWith(first.content + second.content)).toBe(true)

  // It knows what it has written itself, too.
  await call('documents_write', { path: 'own.md', content: 'hola mundo' })
  repository.write({ 'docs/own.md': 'hola a todos' })
  await expect(call('documents_patch', { path: 'own.md', patches })).rejects.toThrow('cambió desde la lectura')
})

test('an agent changes cells, tidies a text and hands over a file for a day', async () => {
  const { call, invoke, sessionId, project } = await openCopy(() => ({ 'docs/a.md': '# A  \n\n\n\nb' }))
  // The application counts rows and columns from 0, the tool from 1: `row: 1, col: 1` below is
  // this same cell.
  await invoke('documents:writeSpreadsheet', {
    folderPath: project,
    path: 'a.xlsx',
    sheets: [{ name: 'A', cells: [{ row: 0, column: 0, value: 1 }] }],
  })
  const edit = { updates: [{ row: 1, col: 1, value: 2 }], appendRows: [['=A1*2', null, 'x']] }
  expect(await call('documents_edit_excel', { path: 'a.xlsx', ...edit })).toMatchObject({ updated: true })
  // The added row lands in row 2, so its formula is listed under A2, without the "=".
  expect(await call('documents_read_excel', { path: 'a.xlsx' })).toMatchObject({
    sheets: [{ name: 'A', rows: [[2], ['=A1*2', null, 'x']], formulas: { A2: 'A1*2' } }],
  })
  expect(await call('documents_format', { path: 'a.md' })).toMatchObject({ changed: true })
  expect(await call('documents_read', { path: 'a.md' })).toMatchObject({ content: '# A\n\nb\n' })
  expect(await call('documents_rules')).toHaveLength(1)
  await expect(call('documents_list', { scope: 'project' })).rejects.toThrow('usa scope=')

  const { path } = await call('documents_write', { path: 'report.md', content: 'Done', temporary: true })
  // The answered path is read back through the session's library, which is where a temporary file
  // goes.
  expect(await invoke('documents:read', { sessionId, path })).toMatchObject({ content: 'Done' })
})
