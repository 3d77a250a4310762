import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { findProgram } from './findProgram.ts'
import { createMcpClientFactory } from './mcpClient.ts'
import { McpManager } from './mcpManager.ts'
import { readMcpOutput } from './mcpOutput.ts'
import { createMcpTools } from './mcpTools.ts'
import { toMcpToolName } from './mcpToolName.ts'
import { createMcpResourceTools } from './resourceTools.ts'
import { parseMcpSettings, updateMcpSettingsFile } from './settingsFile.ts'
import { StdioMessageReader } from './stdioMessages.ts'
import type { UrlServer } from './urlTransport.ts'

const program = fileURLToPath(import.meta.resolve('../../../../test/support/mcpServer.ts'))

/** Either a program of our own with a quirk, or what listens at an address. */
function openManager(server: string | UrlServer = '', metadata?: Record<string, unknown>) {
  const log = join(useFolder(), 'calls')
  const secretStore = { get: () => null, set: async () => {}, delete: async () => {} }
  const manager = new McpManager({ createClient: createMcpClientFactory(() => ({ settingsPath: log, secretStore })) })
  onTestFinished(() => manager.dispose())
  const transport =
    typeof server === 'string'
      ? { type: 'stdio' as const, command: process.execPath, args: [program, log, server] }
      : server
  manager.configure([{ name: 'files', transport, metadata }])
  return {
    manager,
    call: async (toolName: string, signal?: AbortSignal) =>
      readMcpOutput(await manager.callTool({ serverName: 'files', toolName, signal, arguments: { text: 'Hello' } })),
    readCalls: () => readFileSync(log, 'utf8').split('\n'),
  }
}

const artifactStore = { redact: (text: string) => text, write: () => Promise.reject(new Error('Full')) }
const context = { sessionId: 's', agentId: 'a', iteration: 1 }
const hello = [{ type: 'text', text: 'Hello' }]

test('a call gets its own answer, and a server that has crashed is started again by the next one', async () => {
  const { call } = openManager('chatty')
  await expect(call('ping')).resolves.toEqual([{ type: 'text', text: 'after the ping' }])
  await expect(call('crash')).rejects.toThrow(
    'MCP process exited for "files" (code=3, signal=null). stderr: Out of cheese',
  )
  await expect(call('echo')).resolves.toEqual(hello)
})

test('a server at an address is reached again once it has started anew, and keeps its session after a refused call', async () => {
  let sessions = 0
  let known = ''
  let unknown = 'Bad Request: No valid session ID provided'
  const server = http.createServer(async (request, response) => {
    if (request.method !== 'POST') return response.writeHead(405).end()
    const { id, method, params } = (await json(request)) as { id?: number; method: string; params: { name: string } }
    const refuse = (message: string) =>
      response.writeHead(400).end(JSON.stringify({ jsonrpc: '2.0', error: { code: -32000, message }, id: null }))
    if (method === 'initialize') known = `session-${++sessions}`
    else if (request.headers['mcp-session-id'] !== known) return refuse(unknown)
    if (id === undefined) return response.writeHead(202).end()
    if (params.name === 'refuse') return refuse('Bad Request: no text')
    const serverInfo = { name: 'web', version: '1' }
    const result =
      method === 'initialize'
        ? { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo }
        : { content: [{ type: 'text', text: known }] }
    response.setHeader('content-type', 'application/json').setHeader('mcp-session-id', known)
    return response.end(JSON.stringify({ jsonrpc: '2.0', id, result }))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const { call } = openManager({ type: 'streamableHttp', url: `http://127.0.0.1:${port}/mcp` })
  await expect(call('echo')).resolves.toMatchObject([{ text: 'session-1' }])
  await expect(call('refuse')).rejects.toThrow('no text')
  await expect(call('echo')).resolves.toMatchObject([{ text: 'session-1' }])
  known = 'none'
  await expect(call('echo')).rejects.toThrow('No valid session ID')
  await expect(call('echo')).resolves.toMatchObject([{ text: 'session-2' }])
  known = 'none'
  unknown = 'Bad Request: Server not initialized'
  await expect(call('echo')).rejects.toThrow('not initialized')
  await expect(call('echo')).resolves.toMatchObject([{ text: 'session-3' }])
})

test.each([
  ['frames its messages', 'framed'],
  ['does not introduce itself', 'terse'],
])('a server that %s is understood', async (_, quirk) => {
  const { call } = openManager(quirk)
  await expect(call('echo')).resolves.toEqual(hello)
})

test('a stopped call that still waits for its turn never reaches the server', async () => {
  const { call, readCalls } = openManager()
  await call('echo')
  const stop = new AbortController()
  const calls = [call('wait', stop.signal), call('refuse', stop.signal)]
  await expect.poll(readCalls).toContain('wait')
  stop.abort()
  expect((await Promise.allSettled(calls)).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  await expect(call('echo')).resolves.toEqual(hello)
  expect(readCalls()).not.toContain('refuse')
})

test('a resource that never comes keeps its server from nothing else', async () => {
  const { manager: provider, call } = openManager()
  await call('echo')
  const [, read] = createMcpResourceTools({ provider, artifactStore })
  const input = { server: 'files', uri: 'file:///a', timeoutMs: 20 }
  await expect(read?.execute(input, context)).rejects.toThrow('The MCP server has not answered in time.')
  await expect(call('echo')).resolves.toEqual(hello)
})

test('a refused input and an error without a text say what they can', async () => {
  const { manager: provider, call } = openManager()
  const log: unknown[] = []
  const logger = { log() {}, debug: (...line: unknown[]) => log.push(line) }
  const tools = await createMcpTools({ provider, serverName: 'files', artifactStore, logger })
  const pick = tools.find(({ name }) => name === 'files__pick')
  await expect(pick?.execute({ key: 'secret' }, context)).rejects.toThrow('refuses the input of "pick": text: Required')
  const details = { toolName: 'pick', serverName: 'files', argumentKeys: ['key'], severity: 'warn' }
  expect(log).toEqual([['MCP tool call failed schema validation', details]])
  await expect(call('mumble')).rejects.toThrow('MCP request failed with code -32000')
})

test('what is known of a server can be listed, and its tools can be asked for anew', async () => {
  const { manager, call, readCalls } = openManager('', { allowedTools: ['echo', 'crash'] })
  const read = () => manager.listServers()[0]
  expect(read()).toMatchObject({ name: 'files', status: 'disconnected', disabled: false, toolCount: 0 })
  await manager.listTools('files')
  expect(read()).toMatchObject({ status: 'connected', toolCount: 2 })
  const { length } = readCalls()
  await manager.listTools('files')
  expect(readCalls()).toHaveLength(length)
  await manager.refreshTools('files')
  expect(readCalls().length).toBeGreaterThan(length)
  await expect(call('crash')).rejects.toThrow('Out of cheese')
  expect(read()).toMatchObject({ status: 'disconnected' })
  manager.configure([{ name: 'files', transport: { type: 'stdio', command: 'no-such-program' } }])
  await expect(manager.listTools('files')).rejects.toThrow('no-such-program')
  expect(read()).toMatchObject({ status: 'error', lastError: expect.stringContaining('no-such-program') })
})

async function listTools(metadata?: Record<string, unknown>) {
  const { manager: provider, call } = openManager('', metadata)
  const tools = await createMcpTools({ provider, serverName: 'files', artifactStore })
  return { names: tools.map(({ name }) => name), call }
}

test('agents get all pages of tools, without those that they cannot or may not call', async () => {
  const { names } = await listTools()
  expect(names).toHaveLength(8)
  expect(names).toContain('files__ping')
  const limited = await listTools({ allowedTools: ['echo'] })
  expect(limited.names).toEqual(['files__echo'])
  await expect(limited.call('ping')).rejects.toThrow('MCP tool "ping" is not allowed for server "files".')
  await expect(listTools({ allowedTools: 'echo' })).rejects.toThrow('has malformed metadata.allowedTools')
})

test('what a server says of its tools and resources leaves room for the conversation', async () => {
  const long = 'long '.repeat(100_000)
  const inputSchema = { type: 'object', properties: { path: { type: 'string', description: long } } }
  const described = [
    { name: 'wordy', description: long, inputSchema: { type: 'object' } },
    { name: 'huge', inputSchema },
  ]
  const provider = { listTools: async () => described, callTool: async () => ({ content: [] }) }
  const tools = await createMcpTools({ provider, serverName: 'files', artifactStore })
  expect(tools.map(({ name }) => name)).toEqual(['files__wordy'])
  expect(tools[0]?.description.length).toBeLessThan(5_000)

  const resources = Array.from({ length: 10_000 }, (_, index) => ({ uri: `file:///${index}` }))
  const [list] = createMcpResourceTools({
    provider: { listResources: async () => resources, readResource: async () => [] },
    artifactStore,
  })
  const listed = await list?.execute({ server: 'files' }, context)
  expect(JSON.stringify(listed).length).toBeLessThan(50_000)
})

test.each([
  ['newline', 'Ready\n{ port: 1 }\n\r\n{"a":"ñ"}\r\n{"b":1}\n'],
  ['framed', 'Content-Length: 10\r\n\r\n{"a":"ñ"}content-length:7\r\nX: 1\r\n\r\n{"b":1}'],
] as const)('messages arrive whole wherever the output of a server is cut: %s', (framing, output) => {
  const reader = new StdioMessageReader(framing)
  const messages = [...Buffer.from(output)].flatMap((byte) => reader.read(Buffer.of(byte)))
  expect(messages).toEqual([{ a: 'ñ' }, { b: 1 }])
})

test('no two tools get the same name, and every model API accepts it', () => {
  expect(toMcpToolName('files', 'read_file')).toBe('files__read_file')
  const pairs = [
    ['a__b', 'c'],
    ['a', 'b__c'],
    ['a_', 'b'],
    ['a', '_b'],
    ['1 día', 'x'],
    ['1_d_a', 'x'],
    ['a', 'x'.repeat(99)],
  ]
  const names = pairs.map(([server = '', tool = '']) => toMcpToolName(server, tool))
  expect(new Set(names).size).toBe(pairs.length)
  for (const name of names) expect(name).toMatch(/^[a-z][\w-]{0,63}$/i)
})

test('Windows finds a program in the first folder that has it, and none that it could not start', () => {
  const place = { cwd: String.raw`C:\work`, env: { PATH: String.raw`C:\a;C:\b`, PATHEXT: '.EXE;.CMD' } }
  const find = (command: string, ...files: string[]) =>
    findProgram(command, place, { platform: 'win32', isProgram: (path) => files.includes(path) })
  expect(find('npx', String.raw`C:\b\npx.EXE`, String.raw`C:\a\npx.CMD`)).toBe(String.raw`C:\a\npx.CMD`)
  expect(find(String.raw`C:\x\tool`, String.raw`C:\x\tool.EXE`)).toBe(String.raw`C:\x\tool.EXE`)
  expect(() => find('uvx')).toThrow(
    'Cannot resolve MCP server executable "uvx" on PATH (tried extensions: .EXE, .CMD).',
  )
})

test('the settings file keeps what others have written, and changes only as a whole', async () => {
  const path = join(useFolder(), 'settings', 'servers.json')
  await updateMcpSettingsFile(path, (settings) => void (settings.theme = 'dark'))
  const [a, b] = ['a', 'b'].map((name) => updateMcpSettingsFile(path, (settings) => void (settings[name] = 1)))
  await Promise.all([a, b])
  const before = readFileSync(path, 'utf8')
  expect(JSON.parse(before)).toEqual({ mcpServers: {}, theme: 'dark', a: 1, b: 1 })
  expect(before).toMatch(/\}\n$/)
  const stamp = updateMcpSettingsFile(path, (settings) => void (settings.at = performance.now()))
  await expect(stamp).rejects.toThrow('repeated calls produced different settings')
  expect(readFileSync(path, 'utf8')).toBe(before)
  expect(() => parseMcpSettings({ mcpServers: { a: { transport: { type: 'stdio' } } } }, path)).toThrow(
    `Invalid MCP settings at "${path}": mcpServers.a.transport.command: `,
  )
})
