/*
 * Tests the vault tools from the agent's side, with a model server that plays scripted answers,
 * and the reading of credentials directly. A small shell script stands in for `sops` on the PATH,
 * so the "encrypted" files are written as plain text. The cases cover importing and then using
 * secrets, what counts as a secret in JSON and Markdown, and what a deletion refuses or asks
 * first.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { useFolder } from '../../../test/support/folder.ts'
import { readCredentials } from './credentials.ts'

/**
 * The newline at the end is part of the value: `cmp` below compares byte for byte, so an import
 * that trims the key would fail.
 */
const KEY = '-----BEGIN KEY-----\nb3BlbnNzaC1rZXktdjEAAAAABG5vbmU\n-----END KEY-----\n'
const isUnix = process.platform !== 'win32'
let folder: string

// The program itself is a script that opens its input by the name that it is given.
beforeEach(() => {
  const root = useFolder()
  folder = join(root, 'keys')
  mkdirSync(join(folder, 'a'), { recursive: true })
  // The empty loop leaves the last argument in `$file`, whatever options come before it, and `cat`
  // prints that file as the decrypted text.
  writeFileSync(join(root, 'sops'), '#!/bin/sh\nfor file; do :; done\ncat "$file"\n')
  chmodSync(join(root, 'sops'), 0o755)
  // The folder goes in front of the old PATH, so this script is found before an installed `sops`.
  vi.stubEnv('PATH', `${root}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
})

/**
 * The scripts play this step before they call a vault tool or `secrets_run`.
 */
const load = (name: string) => ({ call: 'tool_search', input: { name, load: true } })

test.skipIf(!isUnix)(
  'an imported key and a number of 20 digits work in commands once the person allows them',
  async () => {
    const { server, create, ask, asked, invoke, project } = await openAgentWorld()
    await invoke('vault:create', { password: 'correct horse' })
    // The password is a bare JSON number on purpose. A double cannot hold these 20 digits exactly,
    // so reading it with plain `JSON.parse` would change the last ones.
    const record = `{ "name": "Server", "login": "ada", "private_key": ${JSON.stringify(KEY)}, "password": 12345678901234567890 }`
    writeFileSync(join(folder, 'a', 'server.enc.json'), record)
    writeFileSync(join(project, 'original'), KEY)
    const secrets = [
      { secret: 'Server · private_key', env: 'KEY', as: 'file' },
      { secret: 'Server · password', env: 'NUMBER' },
    ]
    // The sum is worked out by the shell. The command itself is part of the conversation, but
    // "both 42" does not stand in it, so finding that text proves that the command ran and both
    // comparisons held.
    const command = 'cmp "$KEY" original && test "$NUMBER" = 12345678901234567890 && echo "both $((6 * 7))"'
    const use = { call: 'secrets_run', input: { command, secrets } }
    server.play({
      import: [load('loom_vault_import'), { call: 'loom_vault_import', input: { directory: folder } }, 'Imported.'],
      closed: [load('secrets_run'), use, 'Closed.'],
      open: [load('secrets_run'), use, 'Open.'],
    })
    await ask(await create(), 'import')
    const entries = await invoke('vault:list', {})
    // The login becomes the username of both secrets instead of an entry of its own. The order is
    // that of the names, "password" before "private_key".
    expect(entries).toMatchObject([
      { name: 'Server · password', username: 'ada', agentAllowed: false },
      { name: 'Server · private_key', username: 'ada', agentAllowed: false },
    ])
    expect(await invoke('vault:groupList')).toMatchObject([{ name: join('a', 'server') }])

    await ask(await create(), 'closed')
    // The last request to the model carries the result of the tool call before it, so the refusal
    // can be read there.
    expect(JSON.stringify(asked().at(-1)!.body)).toContain('is not allowed for the agent')
    await invoke('vault:setAgentAccess', { ids: entries.map(({ id }) => id), allowed: true })
    await ask(await create(), 'open')
    const answer = JSON.stringify(asked().at(-1)!.body)
    expect(answer).toContain('both 42')
    expect(answer).not.toContain('b3BlbnNz')
  },
)

test.skipIf(!isUnix)('secrets are found in lists, and in the code and the fields of notes', async () => {
  // Three fields here must not turn up as secrets: `token_type`, the blank token and the password
  // that is a boolean. Items of a list are numbered from 1, so the pin belongs to "#2", and its
  // line break has to survive.
  writeFileSync(
    join(folder, 'list.enc.json'),
    '[{ "token": "one", "token_type": "x" }, { "token": " ", "deep": { "pin": "two\\n", "password": true } }]',
  )
  writeFileSync(
    join(folder, 'notes.enc.md'),
    `## SSH\n\`\`\`\n${KEY}\`\`\`\n## Mail\n- user: ada\n- **password:** hunter2\n`,
  )
  const found = await readCredentials(folder)
  // The order is checked too: the Markdown notes come before the JSON list, although "list" sorts
  // before "notes".
  expect(found.map(({ name, value, username }) => [name, value, username])).toEqual([
    ['SSH', KEY, undefined],
    ['Mail · password', 'hunter2', 'ada'],
    ['#1 · token', 'one', undefined],
    ['#2 · deep · pin', 'two\n', undefined],
  ])
  writeFileSync(join(folder, 'broken.enc.json'), 'hunter2')
  // The pattern is anchored at both ends, so the message can name the file but cannot quote what
  // stands in it.
  await expect(readCredentials(folder)).rejects.toThrow(/^broken.enc.json holds no JSON.$/)
  await expect(readCredentials('keys')).rejects.toThrow('absolute')
  await expect(readCredentials(join(folder, 'a'))).rejects.toThrow('No encrypted')
})

test('an agent deletes what the person has confirmed, and never one of two that share a name', async () => {
  const { server, create, events, invoke, asked } = await openAgentWorld()
  // Returns once the message is sent, without waiting for the turn to end. In "ask" mode the turn
  // stops at the approval, which the test itself has to give later. This is why the checks poll.
  const play = async (mode: 'ask' | 'yolo', input: object) => {
    server.play([load('loom_vault_delete'), { call: 'loom_vault_delete', input }, 'Over.'])
    const sessionId = await create(mode)
    await invoke('session:send', { sessionId, text: 'delete' })
    return sessionId
  }
  const answer = () => JSON.stringify(asked().at(-1)?.body)
  await play('yolo', { names: ['token'] })
  await expect.poll(answer).toContain('vault does not exist yet')

  await invoke('vault:create', { password: 'correct horse' })
  const { id: groupId } = await invoke('vault:groupCreate', { name: 'CI' })
  const entry = { value: 'secret', environments: [], tags: [], agentAllowed: false }
  // The first entry lands in the group and is known to agents as "CI / token". The twins have no
  // group and share the bare name "twin".
  for (const [name, group] of [['token', groupId], ['twin'], ['twin']]) {
    await invoke('vault:upsert', { ...entry, name: name!, ...(group && { groupId: group }) })
  }
  // The bare name is not enough for an entry in a group, even in "yolo" mode.
  await play('yolo', { names: ['token'] })
  await expect.poll(answer).toContain('Not in the vault: token.')
  await play('yolo', { names: ['twin'] })
  await expect.poll(answer).toContain('Several entries are called')

  const sessionId = await play('ask', { group: 'ci', deleteGroup: true })
  const findRequest = () => events.find(({ kind }) => kind === 'approval-requested')
  await expect.poll(findRequest).toBeDefined()
  const { payload } = findRequest() as { payload: { approvalId: string; input: object } }
  expect(payload.input).toEqual({ delete: 1, names: ['CI / token'], deleteGroup: 'CI' })
  await invoke('approval:resolve', { approvalId: payload.approvalId, sessionId, decision: 'allow' })
  // The tool deletes the group after the entries, so once the group is gone, the list below is
  // final.
  await expect.poll(async () => (await invoke('vault:groupList')).length).toBe(0)
  expect((await invoke('vault:list', {})).map(({ name }) => name)).toEqual(['twin', 'twin'])
})
