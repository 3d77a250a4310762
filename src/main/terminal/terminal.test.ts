/*
 * Runs real shells through the channels of the terminal service and checks what a page would
 * receive. `openTerminals` opens the service on a temporary base, with a reduced `sessions` and a
 * `registry` that notes process ids, and answers `pty-data` events with `pty:ack` as a drawing
 * page would. Tests spawn a shell, claim it with a first acknowledgement, type with `pty:write`
 * and look through the collected events. They mostly poll, because a shell answers in its own
 * time. The tests at the end check workspace paths and the choice of shell without starting one.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { processExists } from '@loomdesk/engine-shared/storage'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { openTerminal } from './openTerminal.ts'
import { resolvePtyPlatform } from './ptyPlatform.ts'
import { validateWorkspacePath } from './workspacePath.ts'

const context = { deviceId: 'local-desktop' }
const size = { cols: 200, rows: 24 }

/** A page beside the service. Until its window closes, it draws whatever it gets at once, unless the test does so itself. */
function openTerminals({ draws = true } = {}) {
  // A plain shell with a fixed prompt lets the tests recognise `ready> ` on any machine.
  vi.stubEnv('SHELL', '/bin/sh')
  vi.stubEnv('PS1', 'ready> ')
  const base = openTestBase()
  const folder = join(base.root, 'project')
  mkdirSync(folder)
  // An id maps to undefined between start and activation, then to the process id, and is gone
  // after release.
  const registered = new Map<string, number | undefined>()
  const { channels, sessionModule, dispose } = openTerminal({
    ...base,
    sessions: {
      access: { read: async (_id: string, work: () => never) => work() },
      resolveFolder: () => folder,
    } as never,
    registry: {
      registerPtyStart: (_, ptyId) => void registered.set(ptyId, undefined),
      activatePty: (_, ptyId, pid) => void registered.set(ptyId, pid),
      releasePty: (_, ptyId) => void registered.delete(ptyId),
    },
  })
  // Runs for a failed test too, so that no shell outlives it.
  onTestFinished(dispose)
  onTestFinished(() => void vi.unstubAllEnvs())
  const call = <Answer>(name: keyof typeof channels, input: object | undefined) =>
    channels[name].handle(input, context) as Promise<Answer>
  // Nothing sets `draws` back to true: after the window has closed, output is acknowledged only
  // where a test does it.
  base.onEvent(({ kind, payload }) => {
    if (kind === 'window-closed') draws = false
    else if (kind === 'pty-data' && draws) void call('pty:ack', payload)
  })

  // Keeps one entry for each event, so that tests can count the pieces as well as join them.
  const read = (ptyId: string) =>
    base.events.flatMap(({ kind, payload }) => (kind === 'pty-data' && payload.ptyId === ptyId ? [payload.data] : []))
  return {
    ...base,
    folder,
    registered,
    sessionModule,
    call,
    read,
    // With `claims` false the first acknowledgement is left out, and the output stays held back.
    async open(sessionId = 'one', claims = true): Promise<string> {
      const { ptyId } = await call<{ ptyId: string }>('pty:spawn', { sessionId, ...size })
      if (claims) await call('pty:ack', { ptyId })
      return ptyId
    },
    /** Types a line and waits for what it is to write. */
    async run(ptyId: string, line: string, expected: string | RegExp): Promise<void> {
      await call('pty:write', { ptyId, data: `${line}\r` })
      // The search covers all output so far, including the echo of the typed line. `expected` must
      // therefore not match the command itself: `echo $((40 + 1))` is awaited as 41, and `pid=$!`
      // as `pid=` with a digit.
      await expect.poll(() => read(ptyId).join('')).toMatch(expected)
    },
  }
}

test('a shell opens in the folder of the session, and tells what runs in it and how it has ended', async () => {
  vi.stubEnv('LOOMDESK_SECRET_PASSPHRASE', 'hidden')
  const { open, run, call, read, events, folder, registered } = openTerminals()
  const ptyId = await open('one', false)
  // It has written its prompt long before the page knows its id.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(read(ptyId)).toEqual([])
  await call('pty:ack', { ptyId })
  await expect.poll(() => read(ptyId).join('')).toContain('ready> ')
  // The last field is empty although the variable is set in this process: it must not reach the
  // shell.
  await run(ptyId, 'echo "<$PWD|$TERM|$LOOMDESK_SECRET_PASSPHRASE>"; stty size', `<${folder}|xterm-256color|>`)
  await call('pty:resize', { ptyId, cols: 90, rows: 30 })
  // `stty` names the rows first, so 90 columns and 30 rows read as `30 90`.
  await run(ptyId, 'stty size', /\n30 90/)
  const listPrograms = () => events.flatMap(({ kind, payload }) => (kind === 'pty-program' ? [payload.program] : []))
  expect(listPrograms()[0]).toBe('sh')
  // `cat` keeps the foreground until its input ends. Only then does the shell go on to `exit 3`.
  await call('pty:write', { ptyId, data: 'cat; exit 3\r' })
  // Each attempt sends an Enter, which `cat` merely repeats, so that there is fresh input and
  // output while the poll waits for the program's name.
  const typeOn = async () => {
    await call('pty:write', { ptyId, data: '\r' })
    return listPrograms()
  }
  await expect.poll(typeOn).toContain('cat')
  // Ctrl+D ends the input of `cat` only at the start of a line, where the Enters before have left
  // it.
  await call('pty:write', { ptyId, data: '\u0004' })
  // The exit has to be the last event, after all output.
  await expect.poll(() => events.at(-1)).toMatchObject({ kind: 'pty-exit', payload: { ptyId, exitCode: 3 } })
  expect(read(ptyId).join('').endsWith('\r\n\u001B[90m[process exited 3]\u001B[0m\r\n')).toBe(true)
  expect(registered.size).toBe(0)
})

test('a program waits until the page has drawn its output, and Ctrl+C reaches it at once', async () => {
  const { open, call, read } = openTerminals({ draws: false })
  const ptyId = await open()
  // The claim in `open` lets the prompt through as one piece. Nothing follows until that is
  // acknowledged.
  await expect.poll(() => read(ptyId)).toHaveLength(1)
  await call('pty:ack', { ptyId })
  await call('pty:write', { ptyId, data: 'yes\r' })
  // `yes` never stops writing, so each of the 20 acknowledgements must bring at least one new
  // piece.
  for (let drawn = 0; drawn < 20; drawn++) {
    const before = read(ptyId).length
    await call('pty:ack', { ptyId })
    await expect.poll(() => read(ptyId).length).toBeGreaterThan(before)
  }
  // Without a further acknowledgement the count must stay the same for 200 ms, however much `yes`
  // could write.
  const sent = read(ptyId).length
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(read(ptyId)).toHaveLength(sent)

  await call('pty:write', { ptyId, data: '\u0003' })
  // Goes on acknowledging while it polls, as the prompt after the interrupt is held back like
  // other output.
  const draw = async () => {
    await call('pty:ack', { ptyId })
    return read(ptyId).join('').slice(-100)
  }
  // No `y` may stand between the echoed `^C` and the new prompt: output that was still waiting
  // must not come after the interrupt.
  await expect.poll(draw).toMatch(/\^C[^y]*ready> $/)
  expect(Math.max(...read(ptyId).map(({ length }) => length))).toBeLessThan(512 * 1024)
})

test('without a page a program goes on to its end, and the next page reads the last of it', async () => {
  const { open, call, read, run, broadcast, events, folder } = openTerminals()
  const ptyId = await open()
  await run(ptyId, 'echo $((40 + 1))', /41/)
  // The loop holds `seq` back until the file `closed` exists, so its output begins after the
  // window has closed. The file `done` then proves that `seq` ended without any acknowledgement.
  await call('pty:write', { ptyId, data: 'until [ -e closed ]; do sleep 0.05; done; seq 200000; touch done; exit 3\r' })
  broadcast({ kind: 'window-closed', payload: {} })
  writeFileSync(join(folder, 'closed'), '')
  await expect.poll(() => existsSync(join(folder, 'done'))).toBe(true)
  // Marks where the output for the first page ends, so that what follows belongs to the next one.
  const seen = read(ptyId).length

  expect(await call('pty:takeOver', undefined)).toMatchObject([{ ptyId, sessionId: 'one' }])
  await call('pty:ack', { ptyId })
  await expect.poll(() => events.at(-1)).toMatchObject({ kind: 'pty-exit', payload: { ptyId, exitCode: 3 } })
  const output = read(ptyId).slice(seen).join('')
  expect(output).toMatch(/^\d+\r\n[^]*\r\n200000\r\n[^]*\[process exited 3\]/)
  // `seq 200000` writes 1,088,895 digits and, with two characters for each line end, 1,488,895
  // characters in all. Less than 307,200 may be left, so the beginning has to be dropped and the
  // end kept.
  expect(output.length).toBeLessThan(300 * 1024)
})

test('with its session end all programs of a terminal, also those that ignore that it closes', async () => {
  const { open, run, read, call, events, sessionModule, registered } = openTerminals()
  const [stubborn, busy, other] = [await open(), await open(), await open('two')]
  // A signal that the shell ignores is ignored by the `sleep` it starts as well, so neither HUP
  // nor TERM ends them.
  await run(stubborn, "trap '' HUP TERM; sleep 600 & echo pid=$!;", /pid=\d/)
  await run(busy, 'nohup sleep 600 > /dev/null 2>&1 & echo pid=$!;', /pid=\d/)
  // The echoed command holds `pid=$!` without a digit, so the pattern finds the printed number.
  const started = [stubborn, busy].map((ptyId) => Number(/pid=(\d+)/.exec(read(ptyId).join(''))?.[1]))
  const shells = [stubborn, busy].map((ptyId) => registered.get(ptyId)!)
  expect([...started, ...shells].map(processExists)).toEqual([true, true, true, true])

  await run(other, 'echo $((40 + 1))', /41/)
  // Both shells of session `one` count as running because of their background jobs. The idle shell
  // of `two` does not.
  expect(await call('pty:listRunning', { sessionId: 'one' })).toEqual(['sh', 'sh'])
  expect(await call('pty:listRunning', { sessionId: 'two' })).toEqual([])

  // Closing twice at the same time must work, and both calls end well.
  await Promise.all([sessionModule.close('one'), sessionModule.close('one')])
  // Checked without polling: the processes must be gone by the time `close` resolves.
  expect([...started, ...shells].map(processExists)).toEqual([false, false, false, false])
  const listEnded = () => events.flatMap(({ kind, payload }) => (kind === 'pty-exit' ? [payload.ptyId] : []))
  // The exit events may come later and in either order. That of `other` must not be among them.
  await expect.poll(() => listEnded().toSorted()).toEqual([stubborn, busy].toSorted())
  await run(other, 'echo $((40 + 2))', /42/)
})

test.runIf(process.platform === 'linux')('the commands of agents cannot reach the terminal of a person', async () => {
  const { open } = openTerminals()
  await open()
  // `ls` lists the descriptors it has inherited from this process. A `ptmx` among them would be
  // the controlling end of the open terminal.
  const { stdout } = spawnSync('ls', ['-l', '/proc/self/fd'], { encoding: 'utf8' })
  expect(stdout).toContain('/proc/')
  expect(stdout).not.toContain('ptmx')
})

test('says before the start that the shell or the folder is missing', async () => {
  const { open, folder, call } = openTerminals()
  const inside = join(folder, 'gone')
  await expect(call('pty:spawn', { sessionId: 'one', cwd: inside, ...size })).rejects.toThrow(/gone" does not exist/)
  // Set after the service was opened, so the shell has to be looked up at each start.
  vi.stubEnv('SHELL', '/bin/no-such-shell')
  await expect(open()).rejects.toThrow('The shell "/bin/no-such-shell" does not exist.')
})

test('a folder outside of the workspace is refused, also one that a link leads to', () => {
  const { root, folder } = openTerminals()
  // `out` lies in the folder by name, but leads to its parent.
  symlinkSync(root, join(folder, 'out'))
  // The name begins with two dots and is still inside, so a check for a leading `..` alone would
  // wrongly refuse it.
  mkdirSync(join(folder, '..cache'))
  expect(validateWorkspacePath(folder, folder)).toBe(folder)
  expect(validateWorkspacePath(folder, join(folder, '..cache'))).toBe(join(folder, '..cache'))
  expect(() => validateWorkspacePath(folder, join(folder, 'out'))).toThrow('is outside the session workspace')
  expect(() => validateWorkspacePath(folder, 'src')).toThrow('IDE paths must be absolute')
  expect(() => validateWorkspacePath(folder, ' ')).toThrow('workspace and candidate paths must be non-empty')
})

// Only the named keys are compared. The rows show that a missing `LANG` is filled in and a given
// one kept, that macOS gets two more folders on its `PATH`, and that Windows keeps the spelling
// `Path`.
test.each([
  [
    'darwin',
    { SHELL: '/bin/zsh', PATH: '/usr/bin' },
    { command: '/bin/zsh', args: [], env: { LANG: 'C.UTF-8', PATH: '/usr/bin:/opt/homebrew/bin:/usr/local/bin' } },
  ],
  ['linux', { SHELL: '/bin/fish', LANG: 'es_MX.UTF-8' }, { command: '/bin/fish', env: { LANG: 'es_MX.UTF-8' } }],
  [
    'win32',
    { COMSPEC: 'cmd.exe', POWERSHELL_EXE: 'pwsh.exe', Path: 'C:' },
    { command: 'pwsh.exe', args: ['-NoLogo'], env: { PYTHONIOENCODING: 'utf-8', Path: expect.stringMatching(/^C/) } },
  ],
] as const)('on %s, %j starts the right shell', (platform, env, expected) => {
  const started = resolvePtyPlatform(platform, env)
  expect(started).toMatchObject({ ...expected, encoding: 'utf8' })
  expect(started.env).toMatchObject({ TERM: 'xterm-256color', COLORTERM: 'truecolor' })
})
