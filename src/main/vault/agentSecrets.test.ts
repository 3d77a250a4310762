/*
 * Checks what agents may do with the secrets in a person's vault: fill in logins, pass secrets to
 * commands, store and regenerate values, and tidy up. Each test gets a fresh, unlocked vault with
 * the sample entries, among them "Deploy key", which is why that name turns up in results without
 * being added. Entries are prepared through `vault`, as the person would do it, and then used
 * through `secrets`, where the limits for agents apply. Refusals are told apart by their message.
 */
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { AgentSecrets, VaultLoginRefusedError } from './agentSecrets.ts'
import { SecretUsage } from './secretUsage.ts'
import { type VaultEntryInput, VaultStore } from './vaultStore.ts'
import { RECOVERY_KEY, SAMPLE } from './sampleVault.fixture.ts'

const site = 'https://shop.example'
let vault: VaultStore
let secrets: AgentSecrets

beforeEach(async () => {
  const log = { debug() {}, info() {}, warn() {}, error() {}, isLevelEnabled: () => true }
  const needs = { dataDir: useFolder(), log, now: Date.now }
  // One usage record serves both the vault and the agents' side, so that uses made through
  // `secrets` show up in the entries that `vault` lists.
  const usage = new SecretUsage(needs)
  vault = new VaultStore({ ...needs, secrets: createMemorySecretStore(), usage })
  vault.selectAccount('ada')
  await vault.applyRemote(SAMPLE, null)
  // The sample can be unlocked only after it has been applied to the selected account, so these
  // three steps keep their order.
  await vault.unlock({ password: RECOVERY_KEY, recovery: true })
  secrets = new AgentSecrets({ current: () => vault, usage })
})

/**
 * Writes straight to the vault, so a test can also create what an agent could not, such as an
 * entry closed to agents.
 */
const add = (fields: Partial<VaultEntryInput> = {}) =>
  vault.upsert({ name: 'Shop', value: 'hunter22', environments: [], tags: [], agentAllowed: true, ...fields })
const valueOf = (name: string) => vault.reveal(vault.list().find((entry) => entry.name === name)!.id)

test('a login gets its secret on its own website and in its own project only', async () => {
  const { id } = await add({ origin: site, projectId: 'p', username: 'ada' })
  expect(await secrets.resolveForLogin({ id, origin: site, projectId: 'p' })).toEqual({
    username: 'ada',
    value: 'hunter22',
  })
  // The whole origin has to match: a longer host with the same beginning, plain HTTP, another
  // subdomain and another port are each refused.
  for (const origin of ['https://shop.example.evil', 'http://shop.example', 'https://a.example', `${site}:8443`]) {
    await expect(secrets.resolveForLogin({ id, origin, projectId: 'p' })).rejects.toThrow('not to this page')
  }
  // An agent without a project is refused just like one from another project.
  for (const projectId of [undefined, 'q']) {
    const refused = secrets.resolveForLogin({ id, origin: site, projectId })
    await expect(refused).rejects.toThrow(VaultLoginRefusedError)
    await expect(refused).rejects.toThrow('belongs to another project')
  }
  await vault.setAgentAccess([id], false)
  await expect(secrets.resolveForLogin({ id, origin: site, projectId: 'p' })).rejects.toThrow('not allowed for agents')
  expect(secrets.list({ projectId: 'p' }).map(({ name }) => name)).toEqual(['Deploy key'])
})

test('a secret of many accounts gives its value, but no user name', async () => {
  const { id } = await add({ origin: '*', username: '*' })
  expect(await secrets.resolveForLogin({ id, origin: site })).toEqual({ value: 'hunter22' })
  await expect(secrets.resolveUsernameForLogin({ id, origin: site })).rejects.toThrow('shared across accounts')
  // Names given by agents are matched without regard to case or outer spaces, so " SHOP " finds
  // "Shop".
  const field = { ref: ' SHOP ', origin: site }
  await expect(secrets.resolveForField({ ...field, field: 'username' })).rejects.toThrow('no single username')
  expect(await secrets.resolveForField({ ...field, field: 'password' })).toBe('hunter22')
})

test('a command gets what it names or nothing, and a secret that cannot be masked is none for it', async () => {
  await add()
  await add({ name: 'Short', value: 'abc' })
  await add({ name: 'Closed', agentAllowed: false })
  expect(secrets.findForRun(['shop', 'deploy KEY'], {}).map(({ name }) => name)).toEqual(['Shop', 'Deploy key'])
  // One unusable name fails the whole call, so a command never starts with only some of its
  // secrets. "Short" is refused for its value of three characters, which could not be masked in
  // output.
  expect(() => secrets.findForRun(['shop', 'Short'], {})).toThrow('too short to be redacted safely')
  expect(() => secrets.findForRun(['shop', 'Closed'], {})).toThrow('not allowed for the agent')
  expect(() => secrets.findForRun(['deploy key'], { environment: 'dev' })).toThrow('not allowed for the agent')
  // The person's own "Shop" is not taken for the agent's.
  await add({ agentAllowed: false })
  // Two entries now share the name, and only one is open to agents. The call fails instead of
  // quietly choosing that one.
  expect(() => secrets.findForRun(['shop'], {})).toThrow('ambiguous')
})

test('a regenerated secret keeps all but its value, and the person has the old one back', async () => {
  const { id } = await add({ origin: site, username: 'ada', tags: ['a'], environments: ['prod'] })
  // The lower-case name finds "Shop", so this counts as replacing an entry and needs the explicit
  // flag.
  await expect(secrets.store({ name: 'shop', value: 'new' })).rejects.toThrow('pass regenerate:true')
  const again = { name: 'shop', regenerate: true, value: 'new' }
  // The entry is limited to "prod", so the agent has to name an environment, and it must be an
  // allowed one. Case does not matter there, as "PROD" shows.
  await expect(secrets.store(again)).rejects.toThrow('pass the environment parameter')
  await expect(secrets.store({ ...again, environment: 'dev' })).rejects.toThrow('not allowed')
  const inProd = { ...again, environment: 'PROD' }
  await expect(secrets.store({ ...inProd, origin: 'https://a.example' })).rejects.toThrow('different website')
  await expect(secrets.store({ ...inProd, username: 'eve' })).rejects.toThrow('Edit it in Secrets')
  // Three replacements in a row push the person's value further back in the history. The last item
  // of `replacedAt` still leads to "hunter22", not to "new 0" or "new 1".
  for (let attempt = 0; attempt < 3; attempt++) {
    const answer = await secrets.store({ ...inProd, value: `new ${attempt}` })
    expect(answer).toEqual({ id, name: 'Shop', created: false, origin: site })
  }
  const entry = vault.list('shop')[0]!
  expect(entry).toMatchObject({ username: 'ada', tags: ['a'], environments: ['prod'], usesLast24h: 3 })
  await vault.restore(id, entry.replacedAt.at(-1)!)
  expect(valueOf('Shop')).toBe('hunter22')
})

test('a new secret belongs to the project of the agent that has made it', async () => {
  const before = vault.export()
  const again = { name: 'new', regenerate: true, value: 'new' }
  const peeked = { name: 'New', environments: [], projectScoped: true }
  expect(secrets.peekTarget({ name: ' New ', projectId: 'p' })).toEqual(peeked)
  // Peeking answers what storing would aim at without changing the vault, so the export is the
  // same as before.
  expect(vault.export()).toBe(before)
  await expect(secrets.store({ ...again, name: 'New' })).rejects.toThrow('nothing to regenerate')
  // The name is trimmed, but the value keeps its line break, which can be part of a secret.
  await secrets.store({ name: ' New ', projectId: 'p', value: 'as it is\n' })
  expect(valueOf('New')).toBe('as it is\n')
  await expect(secrets.store({ ...again, projectId: 'q' })).rejects.toThrow('not allowed')
  // The same peek now carries an id, because the entry exists.
  expect(secrets.peekTarget({ ...again, projectId: 'p' })).toEqual({ ...peeked, id: expect.any(String) })
})

test('agents tidy up: websites and groups', async () => {
  await add()
  expect(await secrets.setWebsite({ secret: 'shop', origin: site })).toMatchObject({
    previousOrigin: null,
    origin: site,
  })
  await expect(secrets.setWebsite({ secret: 'shop', origin: `${site}/login` })).rejects.toThrow('exact HTTPS origin')
  await add({ name: 'Closed', agentAllowed: false })
  // Grouping works even for an entry that is closed to agents, as it reveals no value. "WORK" then
  // joins the existing group instead of making a second one.
  const { group } = await secrets.setGroup({ secret: 'closed', group: ' Work ' })
  expect(await secrets.setGroup({ secret: 'shop', group: 'WORK' })).toMatchObject({ group })
  expect(vault.listGroups()).toEqual([group])
  expect(await secrets.setGroup({ secret: 'shop', group: null })).toMatchObject({ group: null })
})
