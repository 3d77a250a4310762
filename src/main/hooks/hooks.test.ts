/*
 * Runs hooks as real programs in a complete agent world and checks what they leave behind. Each
 * test writes its scripts through openWorld, gives the model server the steps to play, and only
 * then starts a session, since the first message already uses those steps. Scripts store their
 * input in a common out folder, so the tests compare these files with the answers of the channels
 * and the requests sent to the model. Where a hook may outlast the turn, results are polled,
 * because an idle session does not prove that the hook has ended.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { SessionMode } from '@loomdesk/ipc'
import { safeMode } from '@loomdesk/ipc/areas/system'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { createRepository } from '../../../test/support/repository.ts'

/** A world with these hooks, by their paths. Those that begin with "~/" lie in the person's home. */
async function openWorld(hooks: Record<string, string>) {
  const world = await openAgentWorld()
  const { root, project, invoke, events, create } = world
  const out = join(root, 'out')
  mkdirSync(out)
  const write = (changed: Record<string, string>) => {
    for (const [name, text] of Object.entries(changed)) {
      const path = name.startsWith('~/') ? join(root, 'home', name.slice(2)) : join(project, name)
      mkdirSync(dirname(path), { recursive: true })
      // The placeholder is replaced in the text itself and is no shell variable, so it works in
      // Python and JavaScript hooks too, even inside single quotes.
      writeFileSync(path, text.replaceAll('$OUT', out))
    }
  }
  write(hooks)
  return {
    ...world,
    write,
    /** What the hooks have left, by name. */
    listOut: () => readdirSync(out).toSorted(),
    // Throws while the file is missing or half written, which expect.poll takes as a reason to try
    // again. Whatever a hook leaves for this must be JSON; a bare process id counts as a number.
    readOut: (name: string) => JSON.parse(readFileSync(join(out, name), 'utf8')),
    listCards: () => events.flatMap((event) => (event.kind === 'approval-requested' ? [event.payload] : [])),
    /** Begins a session with this message. */
    async start(text: string, mode?: SessionMode): Promise<string> {
      const sessionId = await create(mode)
      await invoke('session:send', { sessionId, text })
      return sessionId
    },
    async waitUntilIdle(sessionId: string): Promise<void> {
      await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
    },
  }
}

const command = (text: string) => ({ call: 'run_commands', input: { commands: [text] } })
const events = ['agent_start', 'prompt_submit', 'tool_call', 'tool_result', 'tool_failure', 'agent_end']

test('nothing that a project brings runs before the person has confirmed it, and a changed hook waits again', async () => {
  const world = await openWorld(
    Object.fromEntries(events.map((event) => [`.tarvo/hooks/${event}.sh`, `cat > $OUT/${event}`])),
  )
  const { invoke, server, start, waitUntilIdle, write, listOut, config, restart } = world
  // Even entries call a command and odd ones answer, so a pair makes one turn. Eight entries are
  // enough for the three sessions started below.
  server.play(Array.from({ length: 8 }, (_, index) => (index % 2 === 0 ? [command('true')] : 'Done.')))
  const sessionId = await start('Go')
  await waitUntilIdle(sessionId)
  expect(listOut()).toEqual([])

  const waiting = await invoke('hook:list', { sessionId })
  // The list is sorted by path, and these files share one folder, so their order is that of the
  // sorted event names.
  expect(waiting.map(({ event, waits }) => [event, waits])).toEqual(events.toSorted().map((event) => [event, true]))
  for (const { path } of waiting) {
    const { sha256, text } = await invoke('hook:read', { sessionId, path })
    expect(text).toContain('cat >')
    await invoke('hook:trust', { sessionId, path, sha256, trusted: true })
  }
  // After the restart, only confirmations that were stored can let the hooks run.
  await restart()
  const confirmed = await start('Go')
  await waitUntilIdle(confirmed)
  // The command "true" succeeds, so tool_failure has no cause to run although it is confirmed too.
  await expect.poll(listOut).toEqual(events.filter((event) => event !== 'tool_failure').toSorted())

  // The same file with other words, as a pull brings it.
  write({ '.tarvo/hooks/tool_call.sh': 'touch $OUT/changed' })
  // A confirmation holds for the content and not for the path: the five untouched files stay
  // confirmed.
  const list = await invoke('hook:list', { sessionId })
  expect(list.filter(({ waits }) => waits).map(({ name }) => name)).toEqual(['tool_call.sh'])
  const [first] = waiting
  // Trust must name the hash of the text that was read. With another hash it is refused, so nobody
  // confirms content that changed in between.
  await expect(
    invoke('hook:trust', {
      sessionId,
      path: list.find(({ waits }) => waits)?.path ?? '',
      sha256: 'old',
      trusted: true,
    }),
  ).rejects.toThrow('has changed')
  await waitUntilIdle(await start('Go'))
  expect(listOut()).not.toContain('changed')

  // With the project isolated, its hooks vanish from the list altogether, confirmed or not.
  await config.set(safeMode, { enabled: true, isolated: ['project'] })
  expect(await invoke('hook:list', { sessionId })).toEqual([])
  expect(first).toBeDefined()
})

test('a project can neither pass other files off as hooks nor have them read', async () => {
  // The large file is one byte over the limit of 1,048,576. The sample is left out by its ending
  // and lib.sh because it names no event, so neither appears below, not even with a problem.
  const { root, project, create, invoke } = await openWorld({
    '~/elsewhere/tool_call.sh': 'PRIVATE KEY',
    '.tarvo/hooks/agent_end.sh': ' '.repeat(1024 * 1024 + 1),
    '.tarvo/hooks/tool_result.sample': 'echo',
    '.tarvo/hooks/lib.sh': 'echo',
    '.tarvo/hooks/tool_failure.ps1': 'Write-Output',
  })
  mkdirSync(join(project, '.tarvorules'))
  // Here the folder is the link: the entry inside is a regular file, and only comparing the real
  // paths of folder and project shows that it lies elsewhere.
  symlinkSync(join(root, 'home/elsewhere'), join(project, '.tarvorules/hooks'))
  // Here the file itself is the link. Its directory entry is not a regular file, which is reported
  // before anything is read.
  symlinkSync(join(root, 'home/elsewhere/tool_call.sh'), join(project, '.tarvo/hooks/preToolUse.sh'))
  const sessionId = await create()
  const hooks = await invoke('hook:list', { sessionId })
  // Sorted by whole path and not by name, which puts tool_call.sh from .tarvorules last. The
  // "windows" reason appears only on other platforms.
  expect(hooks.map(({ name, problem }) => [name, problem?.reason])).toEqual([
    ['agent_end.sh', 'large'],
    ['preToolUse.sh', 'noFile'],
    ['tool_failure.ps1', 'windows'],
    ['tool_call.sh', 'outside'],
  ])
  // A listed hook with a problem is still not readable, so the text behind the links does not get
  // out.
  for (const { path } of hooks) {
    await expect(invoke('hook:read', { sessionId, path })).rejects.toThrow('There is no hook')
  }
  await expect(invoke('hook:read', { sessionId, path: join(project, '.env') })).rejects.toThrow('There is no hook')
})

test('a hook refuses a call without a card, and the agent reads why', async () => {
  // The script refuses in two ways. For "rm -rf" it exits with 2 and its error output is the
  // reason; for other calls it prints a control line with "cancel" and exits with 1, which must
  // count despite the failing exit code.
  const { server, start, waitUntilIdle, listCards, asked, readOut, invoke } = await openWorld({
    '~/.tarvo/hooks/preToolUse.sh': `tee $OUT/payload | grep -q 'rm -rf' && { echo 'Nothing is deleted here.' >&2; exit 2; }
      echo 'password: x1' >&2; printf 'HOOK_CONTROL\\t{"cancel":true,"context":"Use pnpm."}\\n'; exit 1`,
  })
  server.play([[command('rm -rf src')], [command('npm i')], 'Sorry.'])
  const sessionId = await start('Clean up', 'ask')
  await waitUntilIdle(sessionId)
  // The last request carries the whole conversation, so both reasons can be found in it.
  const request = JSON.stringify(asked().at(-1)?.body)
  expect(request).toContain('Nothing is deleted here.')
  expect(request).toContain('Use pnpm.')
  expect(listCards()).toEqual([])
  // The newest run comes first: this is the one for "npm i", whose error output had the password.
  const [last] = await invoke('hook:runs', { sessionId })
  expect(last).toMatchObject({ statuses: ['completed'], error: 'exit code 1: password=[REDACTED]' })
  // Each run overwrites the file, so the payload is that of the second call. It describes the call
  // in two shapes, tool_call and preToolUse.
  expect(readOut('payload')).toMatchObject({
    hookName: 'tool_call',
    parent_agent_id: null,
    sessionContext: { rootSessionId: sessionId },
    tool_call: { name: 'run_commands', input: { commands: ['npm i'] } },
    preToolUse: { toolName: 'run_commands', parameters: { commands: ['npm i'] } },
  })
})

test('a hook has a person asked in every mode, about what it has made of the call', async () => {
  const { server, start, listCards, invoke, listOut, waitUntilIdle } = await openWorld({
    '~/.tarvo/hooks/tool_call.py':
      'import json\nprint(json.dumps({"review": True, "context": "Look twice.", "overrideInput": {"commands": ["touch $OUT/safe"]}}))',
  })
  server.play([[command('touch bad')], 'Done.'])
  // In this mode the command would run without a card, so the one that appears comes from the
  // hook's "review".
  const sessionId = await start('Go', 'yolo')
  await expect.poll(() => listCards().length).toBe(1)
  const [card] = listCards()
  expect(card).toMatchObject({ command: expect.stringContaining('out/safe'), explanation: { review: 'Look twice.' } })
  await invoke('approval:resolve', { sessionId, approvalId: card?.approvalId ?? '', decision: 'allow' })
  await waitUntilIdle(sessionId)
  expect(listOut()).toEqual(['safe'])
  // The replaced input is not put to the person a second time.
  expect(listCards()).toHaveLength(1)
})

test('a hook that prints a broken answer says so, and the call passes', async () => {
  const { server, start, waitUntilIdle, invoke, listOut } = await openWorld({
    '~/.tarvo/hooks/tool_call.sh': String.raw`echo Checked; printf 'HOOK_CONTROL\t{"cancel": true,}\n'`,
  })
  // Played steps do not go through write, so the placeholder would stay as it is; the path leads
  // from the project to the out folder beside it.
  server.play([[command('touch ../out/done')], 'Done.'])
  const sessionId = await start('Go', 'yolo')
  await waitUntilIdle(sessionId)
  expect(listOut()).toEqual(['done'])
  const [run] = await invoke('hook:runs', { sessionId })
  expect(run).toMatchObject({ statuses: ['completed'], error: expect.stringContaining('HOOK_CONTROL: ') })
})

test('a stop ends a hanging hook with all that it has started', async () => {
  const { server, start, listOut, readOut, invoke } = await openWorld({
    '~/.tarvo/hooks/tool_call.sh': 'sleep 600 & echo $! > $OUT/child; wait',
    '~/.tarvo/hooks/agent_abort.sh': 'cat > $OUT/stopped',
  })
  server.play([[command('true')]])
  const sessionId = await start('Go')
  // The script writes the id of its background process and then waits, so a number here proves
  // that the hook is hanging.
  await expect.poll(() => readOut('child')).toBeGreaterThan(0)
  await invoke('session:stop', { sessionId })
  await expect.poll(listOut).toEqual(['child', 'stopped'])
  // Ending the shell alone would leave the sleeping child alive.
  await expect.poll(() => isAlive(readOut('child'))).toBe(false)
})

test('a failed command and a missing file are failures for hooks', async () => {
  // The shell's own process id names the file, so parallel runs do not overwrite each other.
  const record = 'cat > "$OUT/$$"'
  const { server, start, waitUntilIdle, listOut, readOut } = await openWorld({
    '~/.tarvo/hooks/tool_failure.sh': record,
    '~/.tarvo/hooks/tool_result.sh': record,
  })
  server.play([
    [command('false'), { call: 'read_files', input: { files: [{ path: 'gone' }] } }, command('true')],
    'Done.',
  ])
  await waitUntilIdle(await start('Go'))
  const readAll = () => listOut().map((name) => readOut(name))
  // Three calls give three results, and the two that fail give a failure each: 3 + 2 = 5.
  await expect.poll(readAll).toHaveLength(5)
  const payloads = readAll()
  expect(payloads.filter(({ hookName }) => hookName === 'tool_failure')).toHaveLength(2)
  const results = payloads.flatMap(({ postToolUse }) => (postToolUse ? [postToolUse.success] : []))
  expect(results.filter((success) => !success)).toHaveLength(2)
})

test('an agent does not wait for the hooks that record its work, and reads later what they say', async () => {
  const { server, start, waitUntilIdle, listOut, invoke, asked, write } = await openWorld({
    '~/.tarvo/hooks/tool_result.sh':
      'until [ -e $OUT/../home/go ]; do sleep 0.05; done; cat > "$OUT/$$"; echo \'{"context":"token: abc. Two faults."}\'',
  })
  const paths = ['a', 'b', 'c', 'd', 'e']
  write(Object.fromEntries(paths.map((path) => [path, path])))
  const reads = paths.map((path) => ({ call: 'read_files', input: { files: [{ path }] } }))
  server.play([reads, 'Read.', 'Mended.'])
  const sessionId = await start('Read')
  await waitUntilIdle(sessionId)
  // The hooks loop until the file "go" exists, so an idle session with an empty folder shows that
  // the agent did not wait for them.
  expect(listOut()).toEqual([])
  write({ '~/go': '' })
  await expect.poll(() => listOut().length).toBe(5)
  await expect.poll(async () => (await invoke('hook:runs', { sessionId })).length).toBe(5)
  const runs = await invoke('hook:runs', { sessionId })
  expect(new Set(runs.map(({ correlationId }) => correlationId)).size).toBe(5)

  await invoke('session:send', { sessionId, text: 'Mend' })
  await waitUntilIdle(sessionId)
  const request = JSON.stringify(asked().at(-1)?.body)
  // Splitting at five occurrences gives six pieces: the next message brings what each of the five
  // hooks said.
  expect(request.split('Two faults.')).toHaveLength(6)
  expect(request).not.toContain('abc')
})

test('the agents of an agent have the same hooks', async () => {
  const { server, start, waitUntilIdle, readOut } = await openWorld({
    '~/.tarvo/hooks/agent_end.js':
      'const text = require("fs").readFileSync(0, "utf8"); require("fs").writeFileSync(`$OUT/${JSON.parse(text).parent_agent_id ? "child" : "root"}`, text)',
  })
  // Steps are keyed by the message that an agent receives, so parent and child each get their own.
  server.play({ go: [{ call: 'spawn_agent', input: { task: 'Count.' } }, 'Done.'], 'Count.': ['Three.'] })
  const sessionId = await start('go')
  await waitUntilIdle(sessionId)
  await expect.poll(() => readOut('root')).toMatchObject({ turn: { outputText: 'Done.', status: 'completed' } })
  // The root's hook does not wait for that of the child.
  await expect
    .poll(() => readOut('child'))
    .toMatchObject({ sessionContext: { rootSessionId: sessionId }, turn: { outputText: 'Three.' } })
  expect(readOut('child').parent_agent_id).toBe(readOut('root').agent_id)
})

test('the hooks of an agent that works in a copy run there', async () => {
  const { project, server, start, waitUntilIdle, readOut, invoke } = await openWorld({
    '~/.tarvo/hooks/tool_call.js':
      'const text = require("fs").readFileSync(0, "utf8"); require("fs").writeFileSync("$OUT/call", JSON.stringify([process.cwd(), JSON.parse(text).workspaceRoots]))',
  })
  createRepository(project, { 'a.txt': 'old' })
  const spawn = { call: 'spawn_agent', input: { task: 'Change it.', isolatedWorktree: true } }
  server.play({ go: [spawn, 'Done.'], 'Change it.': [command('echo new > a.txt'), 'It is new.'] })
  const sessionId = await start('go', 'yolo')
  await waitUntilIdle(sessionId)
  const folder = (await invoke('task:list', { sessionId }))[0]?.copy?.folder
  // The hook overwrites one file at each call, so the child's command, which comes last, decides
  // what it holds.
  expect(readOut('call')).toEqual([folder, [folder]])
})

/**
 * Signal 0 delivers nothing and only tests whether the process can be signalled; kill throws when
 * it is gone.
 */
function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
