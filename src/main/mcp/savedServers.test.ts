/*
 * Checks listing and saving against a real settings file in a folder set up for each test: what
 * stays hidden, what survives a save, which servers go and which saves are refused. `write` and
 * `read` bypass the tested functions, so the assertions see the file itself.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { listMcpServers, saveMcpServers } from './savedServers.ts'

/**
 * `disabled: false` is spelled out because the list fills it in where the file has none.
 */
const files: McpServerEntry = {
  name: 'files',
  transport: 'stdio',
  command: 'npx',
  args: ['-y', 'files'],
  disabled: false,
}
const tracker: McpServerEntry = { name: 'tracker', transport: 'http', url: 'https://a.example/mcp', disabled: false }

/** A settings file as people and other programs have written it. */
const written = {
  theme: 'dark',
  mcpServers: {
    files: {
      transport: { type: 'stdio', command: 'npx', args: ['-y', 'files'], env: { KEY: 'secret' }, cwd: '/srv' },
      metadata: { allowedTools: ['read'] },
      note: 'ours',
    },
    tracker: {
      transport: { type: 'streamableHttp', url: 'https://a.example/mcp', headers: { 'x-key': 'secret' } },
      oauth: { lastAuthenticatedAt: 1 },
    },
  },
}
let path: string

beforeEach(() => {
  path = join(useFolder(), 'servers.json')
})

const write = (settings: object) => writeFileSync(path, JSON.stringify(settings))
const read = () => JSON.parse(readFileSync(path, 'utf8'))
/**
 * Nobody counts as signed in here, so the refusals over credentials rest on the stored variables
 * and headers.
 */
const save = (servers: McpServerEntry[], readNames?: string[]) =>
  saveMcpServers(path, { servers, readNames, hasSignIn: () => false })

test('people see no variables and headers, and saving keeps these and whatever others have written', async () => {
  write(written)
  expect(listMcpServers(path)).toEqual([files, tracker])
  await save([{ ...files, disabled: true }, tracker])
  expect(read().mcpServers.files).toEqual({ ...written.mcpServers.files, disabled: true })
  await save([files, tracker])
  // Enabling drops the `disabled` key instead of storing false, which is why the file equals its
  // first state again.
  expect(read()).toEqual(written)
})

test('only those servers go that the person has seen', async () => {
  write(written)
  // `tracker` is stored but not among the read names, so it stays and is not reported as removed.
  await expect(save([files], ['files'])).resolves.toEqual([])
  expect(read()).toEqual(written)
  await expect(save([files], ['files', 'tracker'])).resolves.toEqual(['tracker'])
  expect(Object.keys(read().mcpServers)).toEqual(['files'])
  await expect(save([])).resolves.toEqual(['files'])
})

// In the first two cases a stored secret would reach a new destination: another url, then a url in
// place of a program. In the third, the stored entry lacks its command, so even saving an
// unrelated server fails.
test.each([
  [
    'a key would go to another address',
    written,
    [files, { ...tracker, url: 'https://b.example/mcp' }],
    'Credentials cannot',
  ],
  ['a key would go to another kind of server', written, [{ ...tracker, name: 'files' }], 'Credentials cannot'],
  [
    'an entry is broken',
    { mcpServers: { files: { transport: { type: 'stdio' } } } },
    [tracker],
    'mcpServers.files.transport',
  ],
])('nothing is changed when %s', async (_, settings, servers, message) => {
  write(settings)
  await expect(save(servers as McpServerEntry[], [])).rejects.toThrow(message)
  expect(read()).toEqual(settings)
})

test('two servers of one name are refused before there is a file', async () => {
  await expect(save([files, { ...tracker, name: 'files' }])).rejects.toThrow('"files"')
  expect(existsSync(path)).toBe(false)
})
