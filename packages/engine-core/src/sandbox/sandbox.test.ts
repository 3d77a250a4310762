import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import {
  buildSandboxEnv,
  buildSubprocessSandboxCommand,
  configureManagedProcessNetworkPolicy,
  getUserEnvironment,
  hasWindowsPeArchitecture,
  nativePolicy,
  prepareProcessLaunch,
  resolveEmbeddedSandboxBackend,
  resolveSubprocessRuntimeExecutable,
  resolveWindowsServicePath,
  SandboxPolicyError,
  scrubProxyCredentials,
  spawnPreparedProcess,
  type LaunchRequest,
} from './index.ts'

let folder: string

beforeEach(() => {
  folder = useFolder()
})

afterEach(() => {
  configureManagedProcessNetworkPolicy()
})

function writeProgram(path: string, script = ''): string {
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, `#!/bin/sh\n${script}\n`)
  chmodSync(path, 0o755)
  return path
}

async function run(request: LaunchRequest): Promise<string> {
  const child = spawnPreparedProcess(prepareProcessLaunch(request))
  return child.stdout ? text(child.stdout) : ''
}

test('a program that must be isolated runs under the packaged helper or not at all', async () => {
  const witness = join(folder, 'ran')
  const isolation = { mode: 'required' as const }
  const request = { executable: 'touch', args: [witness], cwd: folder, isolation }
  expect(resolveEmbeddedSandboxBackend({ resourcesPath: folder }).available).toBe(false)
  expect(() => prepareProcessLaunch(request)).toThrow(SandboxPolicyError)

  // This helper only shows what it was told.
  const platform = process.platform === 'win32' ? 'linux' : process.platform
  writeProgram(join(folder, 'sandbox', `${platform}-x64`, 'loom-sandbox'), 'cat')
  writeFileSync(join(folder, 'sandbox', 'manifest.json'), '{ "policyVersion": 1 }')
  const probe = resolveEmbeddedSandboxBackend({ platform, arch: 'x64', resourcesPath: folder, linuxCgroupRoot: '/cg' })
  if (!probe.available) throw new Error(probe.reason)

  const env = { PATH: process.env.PATH, API_KEY: 'secret', HTTPS_PROXY: 'http://me:secret@proxy:8080' }
  const printed = await run({ ...request, env, isolation: { ...isolation, backend: probe.backend } })
  expect(printed).not.toContain('secret')
  expect(JSON.parse(printed)).toMatchObject({
    version: 1,
    executable: expect.stringMatching(/\/(?:touch|coreutils)$/),
    args: [witness],
    environment: { HTTPS_PROXY: 'http://proxy:8080' },
    roots: [{ path: folder, access: 'read-write' }],
    network: 'deny',
  })
  const launch = prepareProcessLaunch({ ...request, isolation: { ...isolation, backend: probe.backend } })
  expect(() => spawnPreparedProcess({ ...launch, spawnOptions: { stdio: 'ignore' } })).toThrow(
    'Sandbox helper started without its policy channel',
  )
})

test('an isolated program lies in a folder that was named or comes with the system', () => {
  const root = join(folder, 'app')
  const inside = writeProgram(join(root, 'tool'))
  const sibling = writeProgram(join(folder, 'app2', 'tool'))
  const link = join(root, 'link')
  symlinkSync(sibling, link)
  const decide = (executable: string, env: NodeJS.ProcessEnv = {}, cwd: string | undefined = root) =>
    nativePolicy({ executable, args: [], cwd, env, isolation: { mode: 'required' } }, { mode: 'required' }, backend)
  const backend = { platform: process.platform, linuxCgroupRoot: '/cg' }

  expect(decide('./tool').executable).toBe(inside)
  expect(decide('tool', { PATH: [folder, root].join(delimiter) }).executable).toBe(inside)
  const refusals: [() => unknown, string][] = [
    [() => decide(sibling), `must be under an explicit root or trusted system runtime: ${sibling}`],
    [() => decide(link), `must be under an explicit root or trusted system runtime: ${sibling}`],
    [() => decide('./none'), `Isolated executable does not exist: ${join(root, 'none')}`],
    [() => decide('tool'), 'Isolated executable requires an explicit PATH: tool'],
    [() => decide('tool', { PATH: folder }), 'Isolated executable is absent from the explicit PATH: tool'],
  ]
  for (const [attempt, message] of refusals) expect(attempt).toThrow(message)
})

test('an organisation decides how every program reaches the network', async () => {
  const wrapper = writeProgram(join(folder, 'wrapper'), 'echo "$HTTPS_PROXY $https_proxy $*"')
  const processWrapper = { command: wrapper, args: ['--'], required: true }
  configureManagedProcessNetworkPolicy({ proxyUrl: 'http://proxy.test:1', processWrapper })
  expect(() => configureManagedProcessNetworkPolicy({ proxyUrl: 'http://me:secret@other.test' })).toThrow(
    'Managed proxy URL must not contain credentials',
  )
  expect(() => configureManagedProcessNetworkPolicy({ caBundlePath: 'ca.pem' })).toThrow('must be absolute')

  const request: LaunchRequest = { executable: 'curl', args: ['-s'], isolation: { mode: 'off' } }
  expect(await run({ ...request, env: { https_proxy: 'http://own' } })).toBe(
    'http://proxy.test:1 http://proxy.test:1 -- curl -s\n',
  )
  configureManagedProcessNetworkPolicy()
  expect(prepareProcessLaunch(request).executable).toBe('curl')
})

test('commands run on the tools of the person, not on those of this project or with its passphrase', () => {
  const own = { PATH: ['/home/me/node_modules/.bin', '/usr/bin'].join(delimiter), NODE: 'mine', EDITOR: 'vi' }
  const execPath = '/src/app/node_modules/node/bin/node'
  const added = ['/src/app/node_modules/.bin', '/src/node_modules/.bin', '/node_modules/.bin']
  const PATH = [...added, own.PATH].join(delimiter)
  const ofHook = { GIT_DIR: '/another/.git', GIT_INDEX_FILE: '/another/.git/index' }
  expect(getUserEnvironment({ ...own, ...ofHook, PATH, LOOMDESK_SECRET_PASSPHRASE: 'secret' }, execPath)).toEqual(own)

  const variables = { npm_lifecycle_event: 'start', npm_config_cache: '/c', INIT_CWD: '/app', NODE: '/app/node' }
  expect(getUserEnvironment({ ...own, ...variables, PATH }, execPath)).toEqual({ PATH: own.PATH, EDITOR: 'vi' })
})

test.each([
  ['http://me:secret@proxy:8080', 'http://proxy:8080'],
  ['http://me:s/e@cret@proxy/', 'http://proxy/'],
  ['me:secret@proxy:8080', 'proxy:8080'],
  ['user:secret@proxy:8080', 'proxy:8080'],
  ['http://proxy:8080', 'http://proxy:8080'],
  ['http://proxy:8080/a@b', 'http://proxy:8080/a@b'],
  ['localhost,127.0.0.1', 'localhost,127.0.0.1'],
])('the proxy %s reaches an isolated program as %s', (value, scrubbed) => {
  expect(scrubProxyCredentials(value)).toBe(scrubbed)
  const reported: string[][] = []
  buildSandboxEnv({ env: { http_proxy: value }, onScrubbed: (names) => reported.push(names) })
  expect(reported).toEqual(value === scrubbed ? [] : [['http_proxy']])
})

test.each([
  [{ runtimeExecutable: ' /opt/js ' }, '/opt/js'],
  [{ env: { TARVO_JS_RUNTIME_PATH: '/opt/js' } }, '/opt/js'],
  [{ env: { NODE: '/usr/bin/node' }, execPath: '/app/loomdesk' }, '/usr/bin/node'],
  [{ env: {}, execPath: '/app/loomdesk' }, 'node'],
])('with %j, scripts run on %s', (options, runtime) => {
  expect(resolveSubprocessRuntimeExecutable(options)).toBe(runtime)
})

test.each([
  ['production', ['node', 'hook.js']],
  ['development', ['node', '--inspect=127.0.0.1:0', '--enable-source-maps', 'hook.js']],
])('in a %s build, a script is started with %j', (build, command) => {
  const options = { env: { TARVO_BUILD_ENV: build }, runtimeExecutable: 'node' }
  expect(buildSubprocessSandboxCommand(['hook.js'], options)).toEqual(command)
})

test('a Windows program is recognised by its processor', () => {
  const image = Buffer.alloc(80)
  image.write('MZ')
  image.writeUInt32LE(64, 60)
  image.write('PE\0\0', 64)
  image.writeUInt16LE(0xaa64, 68)
  const path = join(folder, 'program.exe')
  writeFileSync(path, image)
  expect(['arm64', 'x64', 'ia32'].map((arch) => hasWindowsPeArchitecture(path, arch))).toEqual([true, false, false])
  writeFileSync(path, image.subarray(0, 69))
  expect(hasWindowsPeArchitecture(path, 'arm64')).toBe(false)
  expect(resolveWindowsServicePath(' "C:\\a b\\c.exe" ')).toBe('C:\\a b\\c.exe')
})
