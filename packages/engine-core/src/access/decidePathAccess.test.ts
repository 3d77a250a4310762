/*
 * Checks access decisions against real folders and symbolic links, because the outcome depends on
 * where a path really leads. Each test starts from a fresh tree, builds a scope for the project
 * folder, sometimes widens it with rules or grants or narrows it with a profile, and compares the
 * resulting action. The last test covers only the parsing of rule texts.
 */
import { mkdir, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import {
  decidePathAccess,
  decideToolAccess,
  explainDecision,
  mergeRuleLayers,
  narrowScopeForProfile,
  parsePathRules,
  quickScope,
  resolveRealPath,
  type AccessAction,
  type AccessKind,
  type PathRule,
  type PathScope,
} from './index.ts'

let root: string
let app: string

beforeEach(async () => {
  root = useFolder()
  app = join(root, 'app')
  await mkdir(join(app, 'src'), { recursive: true })
  // Shares its first letters with the project folder, so comparing paths as plain text would
  // wrongly count it as inside.
  await mkdir(join(root, 'app2'))
  await writeFile(join(root, 'secret'), '')
})

// The empty path is the project itself, and "..notes.ts" is an ordinary name despite its dots. A
// path may leave the project and come back, but "src/../.." ends at the parent. "../App/x" is the
// project only where letter case does not matter, which the test assumes everywhere but on Linux.
test.each<[string, AccessAction]>([
  ['', 'allow'],
  ['src/new/file.ts', 'allow'],
  ['..notes.ts', 'allow'],
  ['src/../../app/src/', 'allow'],
  ['../app2/x', 'ask'],
  ['../App/x', process.platform === 'linux' ? 'ask' : 'allow'],
  ['src/../..', 'ask'],
  ['/', 'ask'],
])('of a session in its project, %j is "%s"', (path, action) => {
  // The trailing slash must make no difference to what counts as inside.
  const scope = quickScope('normal', `${app}/`)
  expect(decidePathAccess(path, 'write', scope, app).action).toBe(action)
})

test('a link counts as the place that it leads to, whether or not that exists', async () => {
  const links = {
    file: '../secret',
    folder: root,
    missing: '../created-by-the-agent',
    absolute: join(root, 'a', 'b'),
    // The system goes up from where "folder" leads, not from the project.
    indirect: 'folder/../created-by-the-agent',
    twice: 'missing',
  }
  for (const [name, target] of Object.entries(links)) await symlink(target, join(app, name))
  // Leads to a folder that does not exist yet but would lie within the project, so it stays
  // allowed.
  await symlink('src/new', join(app, 'inside'))
  // Comes back to itself by way of a missing folder; this has to end in an error, not in an
  // endless search.
  await symlink('gone/../loop', join(app, 'loop'))

  // Under this profile a place outside the project is denied, where "normal" would ask.
  const scope = quickScope('estricto', app)
  const judge = (path: string) => decidePathAccess(path, 'write', scope, app)
  for (const path of [...Object.keys(links), 'folder/x', 'missing/x/y']) {
    // The path is compared along with the action so that a failure names the link concerned.
    expect([path, judge(path).action]).toEqual([path, 'deny'])
  }
  expect(judge('inside/file')).toMatchObject({ action: 'allow', path: join(app, 'src', 'new', 'file') })
  expect(() => judge('loop')).toThrow('Too many symbolic links')
})

test('the project may be opened through a link', async () => {
  // Here the scope names the link while the judged path names the real folder; they match only if
  // both are resolved.
  await symlink(app, join(root, 'shortcut'))
  const scope = quickScope('estricto', join(root, 'shortcut'))
  expect(decidePathAccess(join(app, 'src', 'a.ts'), 'write', scope).action).toBe('allow')
  expect(resolveRealPath('shortcut/b.ts', root)).toBe(join(app, 'b.ts'))
})

/**
 * Marks each rule as the person's, even those used in the project layer below; the layer's own
 * origin is what locks them. Unreadable texts are dropped silently here.
 */
function parse(...texts: string[]): PathRule[] {
  return parsePathRules(texts, 'user').rules
}

test('rules of the project outrank those of the person, which outrank the folders', () => {
  const scope: PathScope = {
    ...quickScope('normal', app),
    rules: mergeRuleLayers([
      {
        origin: 'user',
        rules: parse(
          `denegar Leer(${app}/docs/**)`,
          `Escribir(${app}/.env)`,
          `Leer(${root}/**)`,
          `preguntar Escribir(${app}/src/*)`,
        ),
      },
      { origin: 'project', rules: parse(`Todo(${app}/docs/open)`, `denegar Leer(${app}/.env)`) },
    ]),
  }
  // Denied reading also blocks writing: ".env" has a rule that allows writing, yet the project's
  // read denial wins. A single star covers one level, so "src/a.ts" asks while "src/deep/a.ts"
  // falls back to the project folder.
  const cases: [string, AccessKind, AccessAction, string][] = [
    ['docs/plan.md', 'read', 'deny', 'rule'],
    ['docs/plan.md', 'write', 'deny', 'narrower_read'],
    ['docs/open/plan.md', 'write', 'allow', 'locked_rule'],
    ['.env', 'read', 'deny', 'locked_rule'],
    ['.env', 'write', 'deny', 'narrower_read'],
    ['../secret', 'read', 'allow', 'rule'],
    ['../secret', 'write', 'ask', 'outside_scope'],
    ['src/a.ts', 'write', 'ask', 'rule'],
    ['src/deep/a.ts', 'write', 'allow', 'inside_root'],
  ]
  for (const [path, kind, action, reason] of cases) {
    const decision = decidePathAccess(path, kind, scope, app)
    expect([path, kind, decision.action, decision.reason]).toEqual([path, kind, action, reason])
  }
  expect(explainDecision(decidePathAccess('.env', 'write', scope, app), scope)).toMatch(
    /^No se puede escribir ".*\.env"/,
  )
})

test('a granted file opens nothing else', async () => {
  const scope = quickScope('normal', app)
  scope.readRoots.push({ path: join(root, 'secret'), origin: 'grant', fileOnly: true })
  expect(decidePathAccess(join(root, 'secret'), 'read', scope).action).toBe('allow')
  // The name merely begins like the granted one, which must not be enough.
  expect(decidePathAccess(join(root, 'secret2'), 'read', scope).action).toBe('ask')
  expect(decidePathAccess(join(root, 'secret'), 'write', scope).action).toBe('ask')

  await rm(join(root, 'secret'))
  // The granted path now leads to a folder outside the project, and the grant does not follow it
  // there.
  await symlink('app2', join(root, 'secret'))
  expect(decidePathAccess(join(root, 'secret'), 'read', scope).action).toBe('ask')
})

test('the profile of an agent only takes away', () => {
  const { rules } = parsePathRules([`denegar Todo(${app}/src/**)`, 'Todo(/**)'], 'profile')
  const { scope, dropped, droppedRoots } = narrowScopeForProfile(quickScope('normal', app), rules, {
    read: ['/'],
    write: [join(app, 'docs'), join(root, 'app2')],
  })
  // The denial is kept, whereas the rule that would allow everything is dropped, as it could only
  // widen the scope.
  expect(dropped).toEqual([rules[1]])
  expect(droppedRoots).toEqual([
    { path: '/', kind: 'read' },
    { path: join(root, 'app2'), kind: 'write' },
  ])
  // The one read folder asked for was wider than the scope. Dropping it leaves an empty list, not
  // the earlier folders.
  expect(scope.readRoots).toEqual([])
  expect(scope.writeRoots).toEqual([{ path: join(app, 'docs'), origin: 'profile' }])
  expect(narrowScopeForProfile(scope, []).scope).toEqual(scope)
})

test('what the application opens to a tool stays closed to rules and to profiles that name their folders', () => {
  const scope = quickScope('normal', app)
  const judge = (one: PathScope, isOpened = true) =>
    decideToolAccess([{ path: 'a.md', realPath: join(root, 'docs', 'a.md'), kind: 'write', isOpened }], one)[0]!.action
  // The same file outside the project is allowed when the application opened it, and asked about
  // otherwise.
  expect([judge(scope), judge(scope, false)]).toEqual(['allow', 'ask'])
  const deny: PathRule = { kind: 'read', pattern: join(root, 'docs'), action: 'deny', origin: 'user' }
  expect(judge({ ...scope, rules: [deny] })).toBe('deny')
  // Tries a folder inside the scope and one wider than it; in both cases naming read folders takes
  // the opened file away.
  for (const path of [join(app, 'src'), root]) {
    expect(judge(narrowScopeForProfile(scope, [], { read: [path] }).scope)).toBe('ask')
  }
})

test('a rule that cannot be read is reported with its reason, and the others hold', () => {
  const { rules, errors } = parsePathRules(
    [
      ' ',
      'Leer(/datos/**)',
      'PREGUNTAR  todo (/srv/a(1))',
      '[permitir] Leer(/datos/**)',
      'Leer(relativo/**)',
      'Leer( )',
      'borrar Leer(/x)',
      'mirar(/x)',
      'Leer /x',
    ],
    'user',
    'deny',
  )
  // The last argument supplies the action where a text has none, hence "deny" for the first rule.
  // Case, extra spaces and square brackets do not matter, and the inner parentheses of "/srv/a(1)"
  // remain part of the pattern.
  expect(rules).toEqual([
    { kind: 'read', pattern: '/datos/**', action: 'deny', origin: 'user' },
    { kind: 'Todo', pattern: '/srv/a(1)', action: 'ask', origin: 'user' },
    { kind: 'read', pattern: '/datos/**', action: 'allow', origin: 'user' },
  ])
  // Nine texts give three rules and five errors, in the order of the input; the blank one gives
  // neither.
  expect(errors.map(({ message }) => message)).toEqual([
    'Un patrón de ruta debe ser absoluto: "relativo/**"',
    'Un patrón de ruta no puede estar vacío',
    'Acción no reconocida en "borrar Leer(/x)": usa permitir, preguntar o denegar',
    'Tipo de acceso no reconocido en "mirar(/x)": usa Leer, Escribir o Todo',
    'Regla de ruta no reconocida: "Leer /x". Forma esperada: [denegar] Leer(/ruta/**)',
  ])
})
