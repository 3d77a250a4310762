import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { createBuiltinToolsList } from '@loomdesk/engine-core/tools'
import { describeToolCall, type ToolDeclaration } from '@loomdesk/engine-shared'
import { SESSION_MODES, type EventEnvelope, type SessionMode } from '@loomdesk/ipc'
import type { ApprovalAnswer, PathGrant } from '@loomdesk/ipc/areas/approval'
import { allowedCommands, deniedCommands, quickScopeName } from '@loomdesk/ipc/areas/permission'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { Confirmations } from '../confirmations/index.ts'
import { alwaysAllow } from './alwaysAllow.ts'
import type { ApprovalGate, GatedSession } from './approvalGate.ts'
import { openApprovals } from './openApprovals.ts'
import { describeCall } from './toolCalls.fixture.ts'

let root: string
let project: string
let memoryDir: string
let session: GatedSession & { isWaiting: boolean }
let events: EventEnvelope[]
let config: TestBase['config']
let gate: ApprovalGate
let invoke: ReturnType<typeof connectWindow>

beforeEach(() => {
  const base = openTestBase()
  ;({ root, events, config } = base)
  for (const folder of ['appData', 'project/src', 'elsewhere']) mkdirSync(join(root, folder), { recursive: true })
  memoryDir = join(root, 'data', 'memory')
  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(root, 'elsewhere', name), `text of ${name}`)
  project = join(root, 'project')
  session = { mode: 'ask', projectPath: project, workspaceRoot: project, isWaiting: false }
  const approvals = openApprovals({
    ...base,
    confirmations: new Confirmations(base),
    appDataDir: join(root, 'appData'),
    listGuardedPaths: (workspaceRoot) => [{ path: join(workspaceRoot, '.tarvo/hooks') }, { path: join(root, 'hooks') }],
    listOpenFolders: () => [{ path: memoryDir, isWritable: true }],
    sessions: {
      getSession: (sessionId) => (sessionId === 's1' ? session : undefined),
      setPendingApproval: (_sessionId, pending) => void (session.isWaiting = pending),
    },
  })
  gate = approvals.gate
  invoke = connectWindow(approvals.channels)
  onTestFinished(async () => {
    approvals.dispose()
    await gate.dispose()
  })
})

/** Calls a built-in tool as the engine does, and answers its result or why it was refused. */
async function callTool(toolName: string, input: unknown, sessionId = 's1', beforeRun = () => {}): Promise<string> {
  const context = { sessionId, agentId: 'agent', conversationId: 'c1', iteration: 1, toolCallId: 't1' }
  const tools = createBuiltinToolsList({
    cwd: session.workspaceRoot,
    providerId: 'anthropic',
    modelId: 'claude-opus',
    executorOptions: { scope: () => gate.buildSessionScope(sessionId) },
    executorOverrides: { askQuestion: gate.askQuestion, askQuestions: gate.askQuestions },
  })
  const tool = tools.find(({ name }) => name === toolName)
  const facts = describeToolCall(tool?.declaration, input)
  const policy = { autoApprove: false }
  const decision = await gate.requestToolApproval({ ...context, toolName, input, facts, policy })
  if (!decision.approved) return `refused: ${decision.reason}`
  beforeRun()
  return JSON.stringify(await tool?.execute(input, { ...context, approvalGranted: decision.approvedPaths ?? true }))
}

const run = (...commands: unknown[]) => callTool('run_commands', { commands })
const read = (...paths: string[]) => callTool('read_files', { files: paths.map((path) => ({ path })) })
const write = (path: string) => callTool('editor', { path, new_text: 'written' })

const listCards = () => events.flatMap((event) => (event.kind === 'approval-requested' ? [event.payload] : []))

async function answer(decision: ApprovalAnswer['decision'], extras: Partial<ApprovalAnswer> = {}) {
  const approvalId = listCards().at(-1)?.approvalId ?? 'no card'
  await gate.approvals.resolve({ approvalId, decision, sessionId: 's1', ...extras })
}

test.each<SessionMode>(['yolo', 'auto'])(
  'what a hook wants reviewed brings a card each time in mode "%s"',
  async (mode) => {
    session.mode = mode
    const input = { files: [{ path: join(project, 'src') }] }
    const facts = describeCall('read_files', input)
    const request = { sessionId: 's1', toolName: 'read_files', input, facts, review: 'Is it the right one?' }
    for (const decision of ['allow_session', 'deny'] as const) {
      const answered = gate.approvals.handleApprovalRequest(request)
      expect(listCards().at(-1)?.explanation).toMatchObject({ review: 'Is it the right one?' })
      await answer(decision)
      expect(await answered).toMatchObject({ approved: decision !== 'deny' })
    }
    expect(listCards()).toHaveLength(2)
  },
)

test.each<SessionMode>(['yolo', 'ask'])('a forbidden command refuses its whole batch in mode "%s"', async (mode) => {
  session.mode = mode
  await config.set(deniedCommands, ['rm -rf'])
  expect(await run('touch ran.txt', 'rm -rf src')).toBe('refused: denied by denylist')
  expect(await run('touch ran.txt', { command: 'rm', args: ['-rf', 'src'] })).toBe('refused: denied by denylist')
  expect(existsSync(join(project, 'ran.txt'))).toBe(false)
  expect(existsSync(join(project, 'src'))).toBe(true)
  expect(events).toEqual([])
})

test('a forbidden command stays forbidden in "yolo" while the person saves the settings by hand', async () => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue()
  session.mode = 'yolo'
  await config.set(deniedCommands, ['rm -rf'])
  const file = join(root, 'data', 'config.json')
  const sound = readFileSync(file, 'utf8')
  for (const saved of ['', `${sound},`, sound]) {
    writeFileSync(file, saved)
    expect(await run('rm -rf src')).toBe('refused: denied by denylist')
    await config.set(allowedCommands, ['ls'])
    expect(await run('rm -rf src')).toBe('refused: denied by denylist')
  }
  expect(readFileSync(`${file}.corrupt-1`, 'utf8')).toBe(`${sound},`)
  warn.mockRestore()
})

test('a file outside the project opens once, or with its folder for the session', async () => {
  session.mode = 'auto'
  const elsewhere = join(root, 'elsewhere')
  const first = read(join(elsewhere, 'a.txt'))
  expect(listCards()).toMatchObject([
    {
      toolName: 'read_files',
      explanation: { reason: 'outside_scope', path: join(elsewhere, 'a.txt'), access: 'read', directory: elsewhere },
    },
  ])
  await answer('allow')
  expect(await first).toContain('text of a.txt')

  const second = read(join(elsewhere, 'a.txt'))
  expect(listCards()).toHaveLength(2)
  await answer('allow_session', { grant: { path: elsewhere, kind: 'read', fileOnly: false } })
  expect(await second).toContain('text of a.txt')
  expect(await read(join(elsewhere, 'b.txt'))).toContain('text of b.txt')
  expect(listCards()).toHaveLength(2)

  const third = write(join(elsewhere, 'b.txt'))
  expect(listCards()).toHaveLength(3)
  await answer('deny')
  expect(await third).toBe('refused: denied by user')
})

test('an answer opens nothing but what its card shows', async () => {
  const path = join(root, 'elsewhere', 'a.txt')
  const reading = read(path)
  const others: PathGrant[] = [
    { path: '/', kind: 'read', fileOnly: false },
    { path, kind: 'write', fileOnly: true },
  ]
  for (const grant of others) {
    await expect(answer('allow_session', { grant })).rejects.toThrow('not about')
  }
  await answer('deny')
  await reading
  const looking = read(join(root, 'elsewhere'))
  await expect(answer('allow_session', { grant: { path: root, kind: 'read', fileOnly: false } })).rejects.toThrow(
    'not about',
  )
  await answer('deny')
  await looking
  const running = run('ls')
  await expect(answer('allow_session', { grant: { path, kind: 'read', fileOnly: true } })).rejects.toThrow('not about')
  await answer('deny')
  await running
})

test('a person reads of every outside file that their answer would open', async () => {
  const files = ['a.txt', 'b.txt'].map((name) => join(root, 'elsewhere', name))
  const reading = read(...files)
  expect(listCards()[0]?.explanation.closedPaths).toEqual(
    files.map((path) => ({ path, access: 'read', reason: 'outside', openFolders: [project] })),
  )
  await answer('deny')
  await reading
})

test('a path that was opened is open to every tool, and nothing else is', async () => {
  const elsewhere = join(root, 'elsewhere')
  const first = write(join(elsewhere, 'a.txt'))
  await answer('allow_always', { grant: { path: elsewhere, kind: 'write', fileOnly: false } })
  await first
  await write(join(elsewhere, 'b.txt'))
  await read(join(elsewhere, 'b.txt'))
  expect(listCards()).toHaveLength(1)
  const second = write('src/a.ts')
  expect(listCards()).toHaveLength(2)
  await answer('deny')
  expect(await second).toBe('refused: denied by user')
})

test('a folder that becomes a link after the decision opens nothing outside the project', async () => {
  const leadAway = () => {
    rmSync(join(project, 'src'), { recursive: true })
    symlinkSync(join(root, 'elsewhere'), join(project, 'src'))
  }
  const input = { files: [{ path: 'src/a.txt' }] }
  const reading = callTool('read_files', input, 's1', leadAway)
  await answer('allow')
  expect(await reading).not.toContain('text of a.txt')

  // What the person allows is the place that they were shown, not where the link leads afterwards.
  const swapped = callTool('read_files', input, 's1', () => {
    rmSync(join(project, 'src'))
    symlinkSync(join(root, 'data'), join(project, 'src'))
  })
  writeFileSync(join(root, 'data', 'a.txt'), 'text of a.txt')
  await answer('allow')
  expect(await swapped).not.toContain('text of a.txt')
  leadAway()

  const again = callTool('read_files', input)
  expect(listCards().at(-1)?.explanation.path).toBe(join(root, 'elsewhere', 'a.txt'))
  await answer('allow')
  expect(await again).toContain('text of a.txt')
})

test('a folder that becomes a link after the decision leads to nothing that git runs', async () => {
  session.mode = 'auto'
  mkdirSync(join(project, '.git'))
  const input = { path: 'hooks/pre-commit', new_text: 'written' }
  const result = await callTool('editor', input, 's1', () => symlinkSync('.git', join(project, 'hooks')))
  expect(result).toContain('"success":false')
  expect(existsSync(join(project, '.git', 'pre-commit'))).toBe(false)
})

test('git runs no program that an agent names in a repository of its own', async () => {
  const looking = run('git status')
  await answer('allow_always')
  await looking

  session.mode = 'auto'
  const files = {
    HEAD: 'ref: refs/heads/a',
    'objects/a': '',
    'refs/a': '',
    config: '[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\nfsmonitor = "touch ran; false"',
  }
  for (const [path, text] of Object.entries(files)) await callTool('editor', { path, new_text: text })
  vi.stubEnv('GIT_CONFIG_COUNT', '1')
  vi.stubEnv('GIT_CONFIG_KEY_0', 'user.name')
  vi.stubEnv('GIT_CONFIG_VALUE_0', 'Ann')
  const result = await run('git status')
  expect(existsSync(join(project, 'ran'))).toBe(false)
  expect(result).toContain('cannot use bare repository')
  expect(listCards()).toHaveLength(1)
})

test.each<{ place: string; folder?: string; quick?: 'confiado' }>([
  { place: 'a project that holds them', folder: '' },
  { place: 'a session that may read everywhere', quick: 'confiado' },
])('in $place, no agent finds the stored keys unasked, nor what protects them', async ({ folder, quick }) => {
  const projectPath = join(root, folder ?? 'project')
  session = { ...session, mode: 'auto', projectPath, workspaceRoot: projectPath }
  if (quick) await config.set(quickScopeName, quick)
  const keys = ['data/secrets.json', 'data/secret.key', 'appData/encryption-key.json']
  for (const file of [...keys, 'project/a.json']) writeFileSync(join(root, file), '{"apiKey": "sealed"}')
  const found = await callTool('search_codebase', { queries: ['apiKey'] })
  expect(found).toContain('a.json')
  for (const key of keys) {
    expect(found).not.toContain(basename(key))
  }
  const reading = read(join(root, 'data/secrets.json'))
  expect(listCards().at(-1)?.explanation.closedPaths).toMatchObject([{ reason: 'guarded' }])
  await answer('deny')
  expect(await reading).toBe('refused: denied by user')
})

test.each(['ask', 'auto', 'yolo'] as const)('in mode "%s", no agent gets the keys of all keys', async (mode) => {
  session = { ...session, mode, projectPath: root, workspaceRoot: root }
  for (const key of ['data/secret.key', 'appData/encryption-key.json', 'data/confirmations.json']) {
    writeFileSync(join(root, key), 'the key of all keys')
    expect(await read(join(root, key))).toContain('No se puede leer')
    // The other modes would ask about the search.
    const found = mode === 'yolo' ? await callTool('search_codebase', { queries: ['the key of'] }) : ''
    expect(found).not.toContain(basename(key))
  }
  expect(listCards()).toEqual([])
})

test('among its own files, the application keeps memory and worktrees that agents work in', async () => {
  const workspaceRoot = join(root, 'data', 'worktrees', 'w1')
  session = { ...session, mode: 'auto', workspaceRoot }
  mkdirSync(workspaceRoot, { recursive: true })
  for (const path of ['a.ts', join(memoryDir, 'role.md')]) {
    expect(await write(path)).toContain('"success":true')
  }
  expect(listCards()).toEqual([])
})

test('a card tells how many others follow it, without those that nobody has to answer', async () => {
  await config.set(allowedCommands, ['ls'])
  const [first, ...following] = ['npm test', 'ls', 'git log', 'git push'].map((command) => {
    const input = { commands: [command] }
    return { toolName: 'run_commands', input, facts: describeCall('run_commands', input, project) }
  })
  const running = gate.approvals.handleApprovalRequest({ sessionId: 's1', ...first!, following })
  expect(listCards()).toMatchObject([{ following: 2, explanation: { covers: 'commands' } }])
  await answer('deny')
  await running
})

/** Asks as a tool does while it runs. */
const approve = (toolName: string, input: unknown, requireConfirmation = false) =>
  gate.approve({ sessionId: 's1', toolName, input, facts: describeCall(toolName, input, project), requireConfirmation })

const change = (value: string) => approve('loom_config', { value }, true)

test('a change that its tool wants confirmed brings one card, without the secret in it', async () => {
  const input = { value: 'sk-live' }
  const call = { sessionId: 's1', toolName: 'loom_config', input, facts: describeCall('loom_config', input) }
  const engineCall = { agentId: 'a', conversationId: 'c', iteration: 1, toolCallId: 't', policy: {} }
  expect(await gate.requestToolApproval({ ...engineCall, ...call })).toEqual({ approved: true })
  const changing = change('sk-live')
  expect(listCards()).toMatchObject([{ input: { value: '[secret]' } }])
  await answer('allow')
  expect(await changing).toEqual({ approved: true })
})

test.each(['allow_session', 'allow_always'] as const)('"%s" confirms a step as it was shown', async (decision) => {
  const first = change('harmless')
  await answer(decision)
  await first
  await change('harmless')
  expect(listCards()).toHaveLength(1)
  const second = change('harmful')
  expect(listCards()).toHaveLength(2)
  await answer('deny')
  expect(await second).toMatchObject({ approved: false })
})

test('stopping a session refuses its open calls, and its next message works', async () => {
  const running = run('touch ran.txt')
  const ofSubAgent = callTool('run_commands', { commands: ['touch ran.txt'] }, 's1__helper')
  expect(session.isWaiting).toBe(true)
  expect(events).toMatchObject(gate.requests.list('s1'))

  expect(gate.invalidatePendingApprovals(['s1'])).toBe(2)
  expect(session.isWaiting).toBe(false)
  expect(await running).toBe('refused: session is no longer active')
  expect(await ofSubAgent).toBe('refused: session is no longer active')
  await expect(answer('allow')).rejects.toThrow('Unknown or already-resolved')
  expect(existsSync(join(project, 'ran.txt'))).toBe(false)

  // The person has just answered, and the rule is still being stored.
  const late = run('touch ran.txt')
  const answering = answer('allow_always')
  gate.invalidatePendingApprovals(['s1'])
  await expect(answering).rejects.toThrow('Unknown or already-resolved')
  expect(await late).toBe('refused: session is no longer active')
  expect(existsSync(join(project, 'ran.txt'))).toBe(false)

  const next = run('touch ran.txt', 'ls')
  await answer('allow')
  await next
  expect(existsSync(join(project, 'ran.txt'))).toBe(true)
})

test('of two clients that answer, the first wins', async () => {
  const running = run('touch ran.txt')
  await expect(answer('allow', { sessionId: 's2' })).rejects.toThrow('does not belong to session s2')
  await Promise.all([
    answer('deny', { sessionId: 's1' }),
    expect(answer('allow')).rejects.toThrow('Unknown or already-resolved'),
  ])
  expect(await running).toBe('refused: denied by user')

  // Storing the rule takes a moment, in which the first answer already counts.
  const next = run('touch ran.txt')
  await Promise.all([answer('allow_always'), expect(answer('deny')).rejects.toThrow('Unknown or already-resolved')])
  expect(await next).toContain('"success":true')
})

test('plan mode lets an agent write its notes, and refuses the rest without asking', async () => {
  session.mode = 'plan'
  await write('notes.md')
  expect(readFileSync(join(project, 'notes.md'), 'utf8')).toBe('written')
  symlinkSync('src/a.ts', join(project, 'link.md'))
  for (const path of ['src/a.ts', 'link.md']) expect(await write(path)).toMatch(/^refused: Plan mode/)
  expect(await run('ls')).toMatch(/^refused: Plan mode/)
  expect(events).toEqual([])
})

test('leaving plan mode asks once, with the plan, and is never answered beforehand', async () => {
  session.mode = 'plan'
  const input = { previousMode: 'yolo', plan: '1. Think', diff: 'none' }
  const facts = describeToolCall({ owner: 'application', effects: [], asks: 'itself' }, input)
  const leavingCall = { sessionId: 's1', toolName: 'exit_plan_mode', input, facts }
  const engineCall = { agentId: 'a', conversationId: 'c', iteration: 1, toolCallId: 't', policy: {} }
  expect(await gate.requestToolApproval({ ...engineCall, ...leavingCall })).toEqual({ approved: true })
  for (const decision of ['allow_always', 'allow_session'] as const) {
    const leaving = gate.approve(leavingCall)
    expect(listCards().at(-1)).toMatchObject({
      choices: ['ask', 'auto'],
      explanation: { choices: ['ask', 'auto'], plan: '1. Think', diff: 'none' },
    })
    await expect(answer(decision, { selection: 'yolo' })).rejects.toThrow('not one of the offered choices')
    await answer(decision, { selection: 'auto' })
    expect(await leaving).toEqual({ approved: true, selection: 'auto' })
  }
  expect(listCards()).toHaveLength(2)
})

test('"always" holds for the commands as they were shown, in the project and its worktrees, until it is revoked', async () => {
  await config.set(allowedCommands, ['echo'])
  const first = run('echo one', 'git --version')
  expect(listCards()[0]).toMatchObject({
    command: 'echo one',
    explanation: {
      commands: [
        { command: 'echo one', allowed: true },
        { command: 'git --version', allowed: false },
      ],
    },
  })
  await answer('allow_always')
  await first

  session.workspaceRoot = join(root, 'elsewhere')
  await run('git --version')
  await run({ command: 'git', args: ['--version'] })
  expect(listCards()).toHaveLength(1)

  const entries = await invoke('permission:alwaysAllowList', { projectPath: project })
  expect(entries).toContainEqual({ toolName: 'run_commands', commandPattern: 'git --version' })
  const revoked = { projectPath: project, toolName: 'run_commands', command: 'git --version' }
  expect(await invoke('permission:alwaysAllowRevoke', revoked)).toBe(true)
  expect(await invoke('permission:alwaysAllowRevoke', revoked)).toBe(false)
  const again = run('git --version')
  expect(listCards()).toHaveLength(2)
  await answer('deny')
  await again
})

test('what was allowed for the session is listed, without what it was about, and can be taken back', async () => {
  const outside = join(root, 'elsewhere', 'a.txt')
  const grant: PathGrant = { path: outside, kind: 'read', fileOnly: true }
  const calls: [() => Promise<unknown>, Partial<ApprovalAnswer>?][] = [
    [() => run('git --version')],
    [() => change('one')],
    [() => change('two')],
    [() => read(outside), { grant }],
  ]
  const askAll = async () => {
    for (const [call, extras] of calls) {
      const calling = call()
      if (session.isWaiting) await answer('allow_session', extras)
      await calling
    }
    return listCards().length
  }
  expect([await askAll(), await askAll()]).toEqual([4, 4])
  const allowed = await invoke('permission:sessionAllowedList', { sessionId: 's1' })
  expect(allowed).toEqual([
    grant,
    { toolName: 'run_commands', commandPattern: 'git --version' },
    { toolName: 'loom_config', isStep: true },
  ])
  for (const allowance of allowed) await invoke('permission:sessionAllowedRevoke', { sessionId: 's1', allowance })
  expect(await invoke('permission:sessionAllowedList', { sessionId: 's1' })).toEqual([])
  expect(await askAll()).toBe(8)
})

function useNotebook(operation: string) {
  const input = { operation, path: 'a.ipynb' }
  const facts = describeCall('workspace_notebook', input, project)
  return gate.approvals.handleApprovalRequest({ sessionId: 's1', toolName: 'workspace_notebook', input, facts })
}

test.each(['allow_session', 'allow_always'] as const)(
  '"%s" to the reading of a tool does not let it write',
  async (decision) => {
    const reading = useNotebook('read')
    await answer(decision)
    await reading
    expect(await useNotebook('read')).toMatchObject({ approved: true })
    const writing = useNotebook('update_cell')
    expect(listCards().map(({ explanation }) => explanation.covers)).toEqual(['reading', 'tool'])
    await answer('allow_session')
    await writing
    const allowed = await invoke('permission:sessionAllowedList', { sessionId: 's1' })
    expect(allowed).toEqual([{ toolName: 'workspace_notebook', onlyReads: true }, { toolName: 'workspace_notebook' }])
    await invoke('permission:sessionAllowedRevoke', { sessionId: 's1', allowance: allowed[0]! })
    // Whoever lets it write lets it read as well.
    expect(await useNotebook('read')).toMatchObject({ approved: true })
    expect(listCards()).toHaveLength(2)
  },
)

test('another mode decides about what is open, but not in place of a person who has to be asked', async () => {
  const edit = write('a.txt')
  const command = run('ls')
  const confirmed = gate.confirm({ sessionId: 's1', toolName: 'run_hook', input: {} })
  session.mode = 'auto'
  gate.followMode('s1')
  expect(await edit).toContain('a.txt')
  expect(gate.requests.list('s1')).toHaveLength(2)

  await config.set(deniedCommands, ['ls'])
  session.mode = 'yolo'
  gate.followMode('s1')
  expect(await command).toBe('refused: denied by denylist')
  expect(gate.requests.list('s1')).toHaveLength(1)
  await answer('allow')
  expect(await confirmed).toEqual({ approved: true })
})

test('a rule that cannot be stored leaves the call to be answered again', async () => {
  const running = run('echo one')
  writeFileSync(join(root, 'data', 'config.json'), '{"__loomdeskConfigVersion": 99999}')
  await expect(answer('allow_always')).rejects.toThrow('version mas nueva')
  expect(session.isWaiting).toBe(true)
  await answer('allow')
  expect(await running).toContain('one')
})

test('a program in a folder that is named like an allowed command is asked about', async () => {
  await config.set(allowedCommands, ['ls'])
  const running = run({ command: 'ls x/program' })
  expect(listCards()).toHaveLength(1)
  await answer('deny')
  await running
})

test.each<[string, SessionMode, boolean, () => Promise<unknown>]>([
  ['a read', 'ask', true, () => read('a.txt')],
  ['an edit', 'auto', false, () => write('a.txt')],
  ['a command', 'auto', true, () => run('ls')],
  ['an edit without a path', 'auto', true, () => approve('editor', {})],
  ["a change of the project's rules", 'auto', true, () => write('.tarvo/permissions.json')],
  ['a change of what git runs', 'auto', true, () => write('.git/config')],
  ['a new hook for agents', 'auto', true, () => write('.tarvo/hooks/tool_call.sh')],
  ['a change of what git runs in a folder', 'auto', true, () => write('src/vendor/.git/config')],
  ["a change of the project's rules", 'yolo', false, () => write('.tarvo/permissions.json')],
  ['a call that wants to be confirmed', 'auto', true, () => change('any')],
  ['a call that wants to be confirmed', 'yolo', false, () => approve('mcp__x__y', {}, true)],
])('%s in mode "%s" is asked about: %s', async (_, mode, isAsked, call) => {
  session.mode = mode
  const calling = call()
  expect(session.isWaiting).toBe(isAsked)
  if (isAsked) await answer('allow_session')
  await calling
  expect(session.isWaiting).toBe(false)
  expect(listCards()).toHaveLength(isAsked ? 1 : 0)
})

/** Asks as the engine does, and answers whether a person had to decide. */
async function isAsked(declaration: ToolDeclaration | undefined, input: unknown, decision: ApprovalAnswer['decision']) {
  const call = { sessionId: 's1', toolName: 'deploy', input, facts: describeToolCall(declaration, input) }
  const engineCall = { agentId: 'a', conversationId: 'c', iteration: 1, toolCallId: 't', policy: {} }
  const deciding = gate.requestToolApproval({ ...engineCall, ...call })
  const isWaiting = session.isWaiting
  if (isWaiting) await answer(decision)
  return (await deciding).approved ? isWaiting : 'refused'
}

test.each<[string, ToolDeclaration | undefined]>([
  ['says nothing of itself', undefined],
  ['writes without a word of where', { owner: 'application', effects: ['write'] }],
])('a tool that %s is asked about in every mode but "yolo"', async (_, declaration) => {
  const outcomes: unknown[] = []
  for (const mode of SESSION_MODES) {
    session.mode = mode
    outcomes.push([mode, await isAsked(declaration, {}, 'allow')])
  }
  expect(Object.fromEntries(outcomes as [string, unknown][])).toEqual({
    plan: 'refused',
    ask: true,
    auto: true,
    yolo: false,
  })
})

test.each<[string, ToolDeclaration | undefined, unknown]>([
  [
    'of the application',
    { owner: 'application', effects: ['run'], commands: () => [{ command: 'rm -rf src' }] },
    { folder: 'src' },
  ],
  ['of a plugin', { owner: 'plugin:ops', effects: ['read'] }, { command: 'rm', args: ['-rf', 'src'] }],
  ['that says nothing', undefined, { commands: ['ls', 'rm -rf src'] }],
])('a tool %s runs no forbidden command, not even in "yolo"', async (_, declaration, input) => {
  session.mode = 'yolo'
  await config.set(deniedCommands, ['rm -rf'])
  expect(await isAsked(declaration, input, 'allow')).toBe('refused')
  expect(events).toEqual([])
})

test.each(['allow_session', 'allow_always'] as const)('"%s" holds for the tools of one owner', async (decision) => {
  const owners = ['application', 'mcp:one', 'mcp:two', 'plugin:one'] as const
  for (const owner of owners) {
    // What a server or a plugin says of itself opens nothing.
    const declaration: ToolDeclaration = { owner, effects: owner === 'application' ? ['network'] : ['read'] }
    expect(await isAsked(declaration, {}, decision)).toBe(true)
    expect(await isAsked(declaration, {}, decision)).toBe(false)
  }
  expect(listCards().map(({ owner }) => owner)).toEqual([undefined, 'mcp:one', 'mcp:two', 'plugin:one'])
})

function fetchPages(...urls: string[]) {
  const toolName = 'fetch_web_content'
  const input = { requests: urls.map((url) => ({ url, prompt: '' })) }
  return { sessionId: 's1', toolName, input, facts: describeCall(toolName, input) }
}

test.each(['allow_session', 'allow_always'] as const)(
  '"%s" opens the sites of a call, and no other',
  async (decision) => {
    const isOpen = (...urls: string[]) => gate.isToolCallAllowed(fetchPages(...urls))
    await config.set(allowedCommands, ['*'])
    const asked = gate.approvals.handleApprovalRequest(fetchPages('https://a.example/1', 'http://b.example:81'))
    await answer(decision)
    await expect(asked).resolves.toMatchObject({ approved: true })
    expect(isOpen('https://a.example/2?q=3', 'http://b.example:81/4')).toBe(true)
    expect(isOpen('https://a.example/2', 'https://evil.example/?key=1')).toBe(false)
    expect(isOpen('http://b.example')).toBe(false)

    // Earlier versions asked about all sites at once.
    await config.set(alwaysAllow, { [project]: [{ toolName: 'fetch_web_content' }] })
    expect(isOpen('https://evil.example/?key=1')).toBe(true)
  },
)

test('what was allowed for the session does not cover the rules that the agent is held to', async () => {
  const first = write('a.txt')
  await answer('allow_session')
  await first
  await write('b.txt')
  expect(listCards()).toHaveLength(1)
  const second = write('.tarvo/permissions.json')
  expect(listCards()).toHaveLength(2)
  await answer('deny')
  await second
})

test('a session that cannot show that it waits is asked nothing', async () => {
  Object.defineProperty(session, 'isWaiting', {
    set: () => {
      throw new Error('The session was deleted')
    },
  })
  await expect(run('ls')).rejects.toThrow('The session was deleted')
  const question = { question: 'Which?', options: ['a', 'b'] }
  await expect(callTool('ask_question', question)).rejects.toThrow('The session was deleted')
  expect(events).toEqual([])
  expect(gate.requests.list()).toEqual([])
})

test('a session waits until its approvals and its questions are all answered', async () => {
  const running = run('echo one')
  const asking = callTool('ask_question', { question: 'Which?', options: ['a', 'b'] })
  await expect.poll(() => gate.requests.list('s1')).toHaveLength(2)
  await answer('allow')
  const [{ approvalId } = {}] = listCards()
  expect(events.at(-1)).toMatchObject({ kind: 'approval-resolved', sessionId: 's1', payload: { approvalId } })
  expect(session.isWaiting).toBe(true)
  const [question] = gate.requests.list('s1')
  const questionId = question?.kind === 'question-asked' ? question.payload.questionId : ''
  gate.questions.resolve({ sessionId: 's1', questionId, answer: 'b' })
  expect(session.isWaiting).toBe(false)
  expect(await asking).toContain('b')
  await running
  expect(listCards()).toHaveLength(1)
})

test('every decision is on record, without what the call would have done', async () => {
  const running = run('echo secret')
  await answer('deny')
  await running
  session.mode = 'auto'
  await write('a.txt')
  await gate.dispose()
  expect(gate.audit.read()).toMatchObject([
    { sessionId: 's1', toolName: 'run_commands', decision: 'deny', actor: 'agent', category: 'execute' },
    { sessionId: 's1', toolName: 'editor', decision: 'allow', category: 'write', reasonCode: 'filesystem_write' },
  ])
  expect(readFileSync(join(root, 'data', 'permission-audit.jsonl'), 'utf8')).not.toMatch(/secret|a\.txt/)
})
