/*
 * Plays scripted model answers against a world with a vault, and checks what becomes visible and
 * what the person is asked. load and run build the tool calls, openVaultWorld creates the vault
 * with one secret, and the tests then look at asked(), at the events and at the files on disk. A
 * tool is loaded through tool_search before it is called. The last test needs no world: it works
 * on folders of secret files directly.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { useFolder } from '../../../test/support/folder.ts'
import { SecretFiles, sweepSecretFiles } from './secretFiles.ts'

const load = (name: string) => ({ call: 'tool_search', input: { name, load: true } })
const run = (command: string, ...secrets: object[]) => ({ call: 'secrets_run', input: { command, secrets } })
const PASSWORD = 'correct horse'
/**
 * 74 characters with quotes, which JSON escapes, and line feeds. In base64 they are 100
 * characters, more than the 76 after which the command may break the line.
 */
const VALUE = 'tr0ub4dor & "three"\nsecond line of it, so long that base64 breaks it, too\n'
const BASE64 = Buffer.from(VALUE).toString('base64')

async function openVaultWorld(settings?: object) {
  const world = await openAgentWorld(settings)
  await world.invoke('vault:create', { password: PASSWORD })
  const entry = { name: 'Deploy key', value: VALUE, environments: ['prod'], tags: [], agentAllowed: true }
  const { id } = await world.invoke('vault:upsert', entry)
  return { ...world, id, entry }
}

/** The texts of all files in a folder, whatever is below it. */
function readAll(folder: string): string {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((path) => statSync(path).isFile())
    .map((path) => readFileSync(path, 'latin1'))
    .join('\n')
}

test('a command uses a secret that no model, event or file of the application ever holds', async () => {
  const { server, create, ask, asked, events, dataDir } = await openVaultWorld()
  // Prints the value plain, as base64, and between two runs of 2.5 million characters, where
  // output handled in pieces could let it through. The last command counts the bytes of the file,
  // final line feed included.
  const script = [
    'printf "%s" "$DEPLOY_KEY"',
    'printf "%s" "$DEPLOY_KEY" | base64',
    `head -c 2500000 /dev/zero | tr '\\0' x; printf "%s" "$DEPLOY_KEY"; head -c 2500000 /dev/zero | tr '\\0' y`,
    'echo; echo "$(wc -c < "$KEY_FILE") bytes"',
  ].join('; ')
  // The same secret twice, found whatever the case. The first gets DEPLOY_KEY from its name; the
  // second needs env, as two cannot share a variable.
  const secrets = [{ secret: 'deploy KEY' }, { secret: 'Deploy key', env: 'KEY_FILE', as: 'file' }]
  server.play([load('secrets_run'), run(script, ...secrets), 'Done.'])
  const sessionId = await create()
  await ask(sessionId, 'Deploy it')

  const seen = [JSON.stringify(asked()), JSON.stringify(events), readAll(dataDir)]
  // Shows that the command ran and had the whole value; without this, finding no secret would
  // prove nothing.
  expect(seen[0]).toContain(`${VALUE.length} bytes`)
  for (const text of seen) {
    // Parts instead of the whole, since JSON and base64 change or break it: the two slices lie on
    // either side of the break at 76.
    for (const part of ['tr0ub4dor', 'second line of it', BASE64.slice(0, 20), BASE64.slice(-20, -4)]) {
      expect(text.includes(part)).toBe(false)
    }
  }
})

test('the card names each secret and shows the whole command, and a forbidden command runs in no mode', async () => {
  const { server, create, ask, asked, events, invoke, id } = await openVaultWorld({ 'permissions.bashDeny': ['rm'] })
  const command = `echo ${'x'.repeat(2000)} last`
  server.play({
    'use it': [load('secrets_run'), run(command, { secret: id }), 'Refused.'],
    'remove it': [load('secrets_run'), run('rm -rf gone', { secret: id }), 'Forbidden.'],
  })
  const careful = await create('ask')
  // Not awaited yet: the turn stands still until the approval is resolved below.
  const turn = ask(careful, 'use it')
  const findRequest = () => events.find(({ kind }) => kind === 'approval-requested')
  await expect.poll(findRequest).toBeDefined()
  const { payload } = findRequest() as { payload: { approvalId: string } }
  const secrets = [{ secret: 'Deploy key · prod', variable: 'DEPLOY_KEY', isFile: false }]
  expect(payload).toMatchObject({ command, input: { command, secrets } })
  await invoke('approval:resolve', { approvalId: payload.approvalId, sessionId: careful, decision: 'deny' })
  await turn

  await ask(await create('yolo'), 'remove it')
  expect(JSON.stringify(asked().at(-1)!.body)).toContain('denied by denylist')
  // recordRun comes after the approval, so neither the refused nor the forbidden command counts as
  // a use.
  expect((await invoke('vault:list', {}))[0]).not.toHaveProperty('usesLast24h')
})

test('nobody is asked about a call that cannot work, and its failure tells no secret', async () => {
  const { server, create, ask, asked, events, invoke, id, entry } = await openVaultWorld()
  await invoke('vault:upsert', { ...entry, name: 'deploy-key', value: 'tr0ub4dor\0three', environments: [] })
  // Each row starts with words from the expected refusal. Nine digits, for one, cannot fit into
  // eight characters.
  const calls: [refusal: string, name: string, input: object][] = [
    ['pass regenerate:true', 'secrets_generate', { name: 'Deploy key' }],
    ['nothing to regenerate', 'secrets_generate', { name: 'New', regenerate: true }],
    ['exact HTTPS origin', 'secrets_generate', { name: 'New', origin: 'http://shop.example/login' }],
    ['more than the length 8', 'secrets_generate', { name: 'New', policy: { length: 8, minDigits: 9 } }],
    ['pass the environment', 'secrets_set_website', { secret: id, origin: 'https://shop.example' }],
    ['holds a null byte', 'secrets_run', run('true', { secret: 'deploy-key' }).input],
    ['share the variable DEPLOY_KEY', 'secrets_run', run('true', { secret: id }, { secret: id }).input],
  ]
  server.play([...calls.flatMap(([, name, input]) => [load(name), { call: name, input }]), 'Over.'])
  await ask(await create('ask'), 'Try')
  expect(events.filter(({ kind }) => kind === 'approval-requested')).toEqual([])
  const answers = JSON.stringify(asked().at(-1)!.body)
  for (const [refusal] of calls) expect(answers).toContain(refusal)
  expect(answers.includes('tr0ub4dor')).toBe(false)
})

test('an agent replaces a password that it never sees, and learns where a locked vault is opened', async () => {
  const { server, create, ask, asked, invoke, entry, id } = await openVaultWorld()
  await invoke('vault:upsert', { ...entry, id, environments: [], value: 'old password' })
  const again = { call: 'secrets_generate', input: { name: 'deploy key', regenerate: true } }
  server.play({
    'new password': [load('secrets_generate'), again, again, 'Done.'],
    'once more': [load('secrets_generate'), again, 'Locked.'],
  })
  await ask(await create(), 'new password')
  const { value } = (await invoke('vault:reveal', { id })) as { value: string }
  expect(value).toHaveLength(24)
  expect(JSON.stringify(asked())).not.toContain(JSON.stringify(value).slice(1, -1))
  // Two regenerations followed the upsert, and replacedAt has the newest first: 0 is the first
  // generated password, 1 is 'old password'.
  const { replacedAt } = (await invoke('vault:list', {}))[0]!
  await invoke('vault:restore', { id, replacedAt: replacedAt[1]! })
  expect(await invoke('vault:reveal', { id })).toEqual({ value: 'old password' })

  await invoke('vault:lock')
  await ask(await create(), 'once more')
  expect(JSON.stringify(asked().at(-1)!.body)).toContain('Vault is locked. Unlock it in the settings')
})

test('files of secrets that a killed process has left are removed, and no others', () => {
  const baseDir = useFolder()
  const names = ['loom-secret-100-a', 'loom-secret-200-a', 'loom-secret-300-a', 'loom-secret-abc', 'other']
  for (const name of names) mkdirSync(join(baseDir, name))
  // 100 is this process and goes, 200 lives and stays, 300 is dead and goes. loom-secret-abc has
  // no process id and counts as this process's own, so three are removed.
  expect(sweepSecretFiles({ baseDir, pid: 100, isAlive: (pid) => pid === 200 })).toBe(3)
  expect(readdirSync(baseDir).toSorted()).toEqual(['loom-secret-200-a', 'other'])

  const ofRunningCommand = new SecretFiles()
  const path = ofRunningCommand.write('KEY', 'value')
  // Sweeps the real temporary folder with this process's id. The folder stays because SecretFiles
  // has noted it as in use.
  sweepSecretFiles()
  expect(existsSync(path)).toBe(true)
  ofRunningCommand.remove()
  expect(existsSync(path)).toBe(false)
})
