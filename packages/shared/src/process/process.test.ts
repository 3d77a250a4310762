/*
 * Covers what child processes are started with: the shell and its arguments, the kind of build,
 * and the debugger flags for Node.js. The environment is passed in as an object, so the cases do
 * not depend on the variables of the test run. The default shell is really executed, the other
 * commands are only compared.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { augmentNodeCommandForDebug, getDefaultShell, getShellArgs, resolveTarvoBuildEnv } from './index.ts'

test.each([
  ['C:\\Windows\\System32\\CMD.EXE', ['/d', '/s', '/c', 'dir # all']],
  ['/usr/bin/bash', ['-c', 'dir # all']],
  ['C:\\Program Files\\PowerShell\\7\\pwsh.exe', ['-NoProfile', '-NonInteractive', '-Command', expect.any(String)]],
])('%s runs a command line', (shell, args) => {
  expect(getShellArgs(shell, 'dir # all')).toEqual(args)
})

test('a comment at the end of a PowerShell command hides nothing behind it', () => {
  // The line break after the command ends the `#` comment; without it the closing brace and
  // `finally` would be part of that comment.
  expect(getShellArgs('powershell', 'dir # all').at(-1)).toContain('& { try { dir # all\n} finally {')
})

test
  .skipIf(process.platform === 'win32')
  .each([{ SHELL: '/bin/sh' }, { SHELL: '/usr/bin/fish' }, { SHELL: '/no/bash' }, {}])(
  'the default shell with %j exists and reads a usual command line',
  (env) => {
    const shell = getDefaultShell(process.platform, env)
    expect(existsSync(shell)).toBe(true)
    // The loop uses `do` and `done`, which fish does not understand, so the row that names fish
    // passes only if another shell is chosen.
    expect(execFileSync(shell, getShellArgs(shell, 'for n in 1 2; do printf $n; done'), { encoding: 'utf8' })).toBe(
      '12',
    )
  },
)

// The first usable answer wins: TARVO_BUILD_ENV, then NODE_ENV, then the conditions. "test" is
// neither known name, so it falls through to the conditions and, with none given, ends at
// production.
test.each([
  [{}, [], 'production'],
  [{}, ['--conditions', ' development '], 'development'],
  [{}, ['--conditions=node, development'], 'development'],
  [{ NODE_ENV: 'test' }, [], 'production'],
  [{ NODE_ENV: ' Development' }, [], 'development'],
  [{ TARVO_BUILD_ENV: 'production', NODE_ENV: 'development' }, ['--conditions=development'], 'production'],
])('with %j and the arguments %j this is a %s build', (env, execArgv, build) => {
  expect(resolveTarvoBuildEnv({ env, execArgv })).toBe(build)
})

const development = { TARVO_BUILD_ENV: 'development' }

// The role "hook" adds 1 to the base port, so 9300 gives 9301; without a base the port is 0. Flags
// already in the command or in NODE_OPTIONS are not added again, and `--inspect-brk` counts as an
// inspect flag.
test.each([
  ['a free port', development, ['node', 'a.js'], ['node', '--inspect=127.0.0.1:0', '--enable-source-maps', 'a.js']],
  [
    'the port of its role',
    { ...development, TARVO_DEBUG_HOST: 'localhost', TARVO_DEBUG_PORT_BASE: '9300' },
    ['/opt/node', 'a.js'],
    ['/opt/node', '--inspect=localhost:9301', '--enable-source-maps', 'a.js'],
  ],
  ['its own port', development, ['node', '--inspect-brk', 'a'], ['node', '--enable-source-maps', '--inspect-brk', 'a']],
  [
    'the port that all children share',
    { ...development, NODE_OPTIONS: '--inspect=1234 --enable-source-maps' },
    ['node', 'a.js'],
    ['node', 'a.js'],
  ],
  ['none in a build for people', {}, ['node', 'a.js'], ['node', 'a.js']],
  ['none when it is no Node.js', development, ['python', 'a.py'], ['python', 'a.py']],
  ['none when there is nothing to start', development, [], []],
])('a debugger reaches a child process on %s', (_, env, command, started) => {
  // The empty `execArgv` keeps the test runner's own arguments from deciding the build in the row
  // with an empty environment.
  expect(augmentNodeCommandForDebug(command, { env, execArgv: [], debugRole: 'hook' })).toEqual(started)
})
