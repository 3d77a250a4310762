/*
 * Checks which file accesses are allowed, asked about or denied once the preset, the person's path
 * rules, session grants and the project's own rules file are combined. After a change, decide
 * builds the scope anew and so sees it, and look takes the snapshot with its roots, errors and
 * what the project asks for. The folders and links are real ones below root. The helpers read the
 * shared folders variable when they are called, so a test moves the session by assigning it.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { decidePathAccess, type AccessKind } from '@loomdesk/engine-core/access'
import { beforeEach, expect, test } from 'vitest'
import { pathRules, quickScopeName } from '@loomdesk/ipc/areas/permission'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { describeProjectRules } from './projectRules.ts'
import { Confirmations } from '../confirmations/index.ts'
import { resolveSessionScope } from './resolveSessionScope.ts'
import { AccessScopes } from './accessScopes.ts'
import type { SessionFolders } from './guardRules.ts'

let root: string
let folders: SessionFolders
let config: TestBase['config']
let confirmations: Confirmations
let scopes: AccessScopes

beforeEach(() => {
  const base = openTestBase()
  ;({ root, config } = base)
  // "private" is neither in the project nor among the open folders, so it serves as the place
  // outside.
  for (const folder of ['data/memory', 'project/.tarvo', 'worktree/.tarvo', 'private']) {
    mkdirSync(join(root, folder), { recursive: true })
  }
  folders = { projectPath: join(root, 'project'), workspaceRoot: join(root, 'project') }
  const memoryDir = join(root, 'data', 'memory')
  confirmations = new Confirmations(base)
  scopes = new AccessScopes({ ...base, confirmations, listOpenFolders: () => [{ path: memoryDir, isWritable: true }] })
})

function writeRules(rules: object | string, folder = 'project'): void {
  const text = typeof rules === 'string' ? rules : JSON.stringify(rules)
  writeFileSync(join(root, folder, '.tarvo', 'permissions.json'), text)
}

function decide(kind: AccessKind, path: string): string {
  return decidePathAccess(join(root, path), kind, scopes.buildSessionScope('s1', folders)).action
}

/**
 * In the test about two copies, these four meet no rule, a deny, an ask and an allow, in this
 * order.
 */
const decideAll = (kind: AccessKind, place: string) =>
  ['node_modules/a', 'secret/a', 'keys/a', 'open/a'].map((path) => decide(kind, `${place}/${path}`))

const look = () => scopes.scopeSnapshotFor('s1', folders)

test.each([
  { quick: 'estricto', read: 'deny', write: 'deny' },
  { quick: 'normal', read: 'ask', write: 'ask' },
  { quick: 'confiado', read: 'allow', write: 'ask' },
] as const)(
  'with the preset "$quick", reading outside is "$read" and writing "$write"',
  async ({ quick, read, write }) => {
    await config.set(quickScopeName, quick)
    expect([decide('read', 'private/key'), decide('write', 'private/key')]).toEqual([read, write])
    expect([decide('write', 'project/a'), decide('write', 'data/memory/a')]).toEqual(['allow', 'allow'])
    expect(look()).toMatchObject({ quick, errors: [] })

    // The line that makes no sense is reported, and the valid one beside it still applies. With
    // path rules of the person's own, the snapshot no longer names a preset.
    await config.set(pathRules, [`denegar Leer(${root}/project/secret)`, 'nonsense'])
    expect(decide('read', 'project/secret')).toBe('deny')
    expect(look()).toMatchObject({ errors: [{ origin: 'user', text: 'nonsense' }] })
    expect(look()).not.toHaveProperty('quick')
  },
)

test('a second grant for a path only ever widens the first, until the session ends', () => {
  const path = join(root, 'private')
  scopes.addSessionGrant('s1', { path, kind: 'write', fileOnly: true })
  expect(decide('read', 'private/key')).toBe('ask')
  scopes.addSessionGrant('s1', { path, kind: 'read', fileOnly: false })
  // The first grant covered "private" itself but nothing inside it. Joined, the two give the wider
  // of each part: write from the first, the whole folder from the second.
  expect(decide('write', 'private/key')).toBe('allow')
  expect(look().roots.filter(({ origin }) => origin === 'grant')).toEqual([
    { path, origin: 'grant', access: 'read' },
    { path, origin: 'grant', access: 'write' },
  ])
  expect(look().quick).toBe('normal')
  scopes.clearSessionGrants('s1')
  expect(decide('read', 'private/key')).toBe('ask')
})

test('a cloned project restricts its agents, but widens their access only once the person trusts it', async () => {
  symlinkSync(join(root, 'private'), join(root, 'project', 'link'))
  await config.set(pathRules, [`denegar Leer(${root}/project/secret)`])
  const rules = {
    reglas: [
      `permitir Todo(${root}/private/**)`,
      `preguntar Leer(${root}/project/**)`,
      `denegar Escribir(${root}/project/locked)`,
    ],
    leer: [join(root, 'project', 'link')],
    escribir: [join(root, 'data')],
  }
  writeRules(rules)
  const paths = ['private/key', 'data/config.json', 'project/a', 'project/secret']
  // Without trust only what restricts counts: the entries that would open "private" and "data" do
  // nothing, "project/a" asks because of the project's rule, and the person's deny on "secret"
  // holds.
  expect(paths.map((path) => decide('read', path))).toEqual(['ask', 'ask', 'ask', 'deny'])
  expect(decide('write', 'project/locked')).toBe('deny')

  const { projectRules } = look()
  // Only what would widen access is listed here, so the ask and the deny are absent. The single
  // entry in "leer", a link to "private", is expected as two read roots.
  expect(projectRules).toMatchObject({
    trusted: false,
    roots: [{ access: 'read' }, { access: 'read' }, { access: 'write', path: join(root, 'data') }],
    rules: [{ pattern: `${root}/private/**`, action: 'allow' }],
  })
  const trust = (isTrusted: boolean) =>
    confirmations.set(describeProjectRules(folders.projectPath, projectRules?.sha256 ?? ''), isTrusted)
  await trust(true)
  expect(look()).toMatchObject({ projectRules: { trusted: true } })
  // Once trusted, the project's ask also comes before the person's deny, so "secret" changes from
  // deny to ask.
  expect(paths.map((path) => decide('read', path))).toEqual(['allow', 'allow', 'ask', 'ask'])

  // A worktree holds the same file, and another content is another question.
  writeRules(rules, 'worktree')
  folders.workspaceRoot = join(root, 'worktree')
  expect(decide('read', 'private/key')).toBe('allow')
  await trust(false)
  expect(decide('read', 'private/key')).toBe('ask')
  await trust(true)
  // Trust belongs to the project's path and the hash of the file, so the same text in a worktree
  // keeps it and this changed list loses it.
  writeRules({ ...rules, leer: ['/'] }, 'worktree')
  expect(decide('read', 'private/key')).toBe('ask')
})

test('what is said about the paths of a project holds in its copy', async () => {
  mkdirSync(join(root, 'data/copies/1/app/.tarvo'), { recursive: true })
  const worktreePath = join(root, 'data/copies/1')
  // The copy stands for "project", not just for "app", so a rule on "project/shared" reaches
  // "data/copies/1/shared" as well.
  folders = { projectPath: join(root, 'project/app'), workspaceRoot: join(worktreePath, 'app'), worktreePath }
  await config.set(pathRules, [
    `denegar Leer(${root}/project/app/secret/**)`,
    `denegar Escribir(${root}/project/shared)`,
    `preguntar Escribir(${root}/project/app/*)`,
    `permitir Leer(${root}/private)`,
  ])
  // The single star covers "app/a" but not "app/src/a", which stays allowed.
  expect([
    decide('read', 'data/copies/1/app/secret/key'),
    decide('write', 'data/copies/1/shared/a'),
    decide('write', 'data/copies/1/app/a'),
    decide('write', 'data/copies/1/app/src/a'),
    decide('read', 'private/a'),
    decide('read', 'project/app/secret/key'),
  ]).toEqual(['deny', 'deny', 'ask', 'allow', 'allow', 'deny'])

  // The copy has the project's file, whose paths name the project.
  writeRules({ reglas: [`denegar Escribir(${root}/project/app/locked)`] }, 'data/copies/1/app')
  expect(decide('write', 'data/copies/1/app/locked')).toBe('deny')
  // A file that only denies has nothing that would need trust.
  expect(look()).not.toHaveProperty('projectRules')
  await config.set(pathRules, [`denegar Escribir(${root}/project/**)`])
  expect(decide('write', 'data/copies/1/app/src/a')).toBe('deny')
})

test('from a copy, its original is read as freely as the copy, but for what the project closes in both', async () => {
  const copies = ['data/copies/1', 'data/copies/2'].map((name) => join(root, name)) as [string, string]
  for (const path of copies) mkdirSync(join(path, '.tarvo'), { recursive: true })
  const chat = { ...folders, workspaceRoot: copies[0], worktreePath: copies[0] }
  const agent = { ...folders, workspaceRoot: copies[1], worktreePath: copies[1], copiedFrom: chat }
  const rules = {
    reglas: [
      `denegar Leer(${root}/project/secret/**)`,
      `preguntar Todo(${root}/project/keys)`,
      `permitir Escribir(${root}/project/open)`,
    ],
  }
  for (const name of ['data/copies/1', 'data/copies/2']) writeRules(rules, name)
  const asOwn = ['allow', 'deny', 'ask', 'allow']
  // The loop assigns the shared variable, so the helpers judge first from the chat's copy and then
  // from the agent's, which stays in place after the loop.
  for (folders of [chat, agent]) {
    const isAgent = folders === agent
    expect(decideAll('read', 'project')).toEqual(asOwn)
    // Writing to the original asks, as for a place outside. The deny still closes "secret", while
    // the allow on "open" has no effect without trust.
    expect(decideAll('write', 'project')).toEqual(['ask', 'deny', 'ask', 'ask'])
    expect(decideAll('read', 'data/copies/1')).toEqual(asOwn)
    expect(decideAll('write', 'data/copies/1')).toEqual(isAgent ? ['ask', 'deny', 'ask', 'ask'] : asOwn)
    // For the chat, the agent's copy is just a place outside, and the project's rules do not reach
    // it: even "secret" asks instead of being denied.
    expect(decideAll('read', 'data/copies/2')).toEqual(isAgent ? asOwn : ['ask', 'ask', 'ask', 'ask'])
    expect(scopes.scopeSnapshotFor('s1', folders).quick).toBe('normal')
  }
  await config.set(quickScopeName, 'estricto')
  expect(decideAll('write', 'project')).toEqual(['deny', 'deny', 'deny', 'deny'])
})

test.each([
  { fault: 'no JSON', content: '{', message: /JSON/ },
  { fault: 'another shape', content: { reglas: 'all', leer: ['relative'] }, message: /"reglas" must be a list/ },
])("a project's rules file with $fault is shown as an error", ({ content, message }) => {
  writeRules(content)
  const { errors } = look()
  expect(errors[0]).toEqual({
    origin: 'project',
    text: join('.tarvo', 'permissions.json'),
    message: expect.stringMatching(message),
  })
  expect(decide('write', 'project/a')).toBe('allow')
})

test('a cloned project that names a place which nobody can reach still opens', () => {
  // The link points to itself, so it can never be resolved. Neither the list nor the rule that
  // names it may stop the decision.
  symlinkSync('loop', join(root, 'project', 'loop'))
  writeRules({ leer: [join(root, 'project', 'loop')], reglas: [`preguntar Leer(${root}/project/loop/**)`] })
  expect(decide('read', 'project/a')).toBe('allow')
})

test('a rules file that cannot be read is an error, and only a missing one is none', () => {
  expect(look().errors).toEqual([])
  // A folder in the file's place exists but cannot be read as a file, which must not pass for a
  // missing one.
  mkdirSync(join(root, 'project', '.tarvo', 'permissions.json'))
  expect(look().errors).toHaveLength(1)
})

test('the rules of a project count as written where the scope is resolved for itself', () => {
  writeRules({ reglas: [`permitir Leer(${root}/private/**)`] })
  // Nothing passed here could hold a confirmation, yet the project's rule is what decides, as the
  // reason shows.
  const { scope } = resolveSessionScope({ projectPath: folders.projectPath })
  expect(decidePathAccess(join(root, 'private/key'), 'read', scope)).toMatchObject({ reason: 'locked_rule' })
})
