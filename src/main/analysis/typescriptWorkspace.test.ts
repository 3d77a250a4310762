/*
 * Runs the workspace analysis with the real compiler on small projects written to a temporary
 * folder. Each test writes files, asks about one of them and compares codes, places or refusals.
 * Within a test the same workspace answers all questions, so files rewritten in between also show
 * that nothing stale is answered.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import type { AnalysisInput } from './analysisProtocol.ts'
import { TypeScriptWorkspace } from './typescriptWorkspace.ts'

let base: string
let root: string
let workspace: TypeScriptWorkspace | undefined

// The workspace lies one level below the temporary folder, which leaves room for files that are
// outside of it and still belong to the test.
beforeEach(() => {
  base = useFolder()
  root = join(base, 'root')
  mkdirSync(root)
})
// The next test has another root, so it must not find the workspace of this one.
afterEach(async () => {
  await workspace?.close()
  workspace = undefined
})

/**
 * Strings are written as they are, which allows broken JSON. Objects become JSON.
 */
function write(files: Record<string, string | object>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), typeof content === 'string' ? content : JSON.stringify(content))
  }
}

/**
 * Created at the first question and kept until the test ends, so the files that have to exist at
 * the start must be written before.
 */
function analyze(operation: AnalysisInput['operation'], path: string, more: Partial<AnalysisInput> = {}) {
  workspace ??= new TypeScriptWorkspace(root)
  return workspace.analyze({ operation, path, ...more })
}

/**
 * Results without a code count as 0, so they still show up in a comparison.
 */
async function listCodes(path: string, operation: 'diagnostics' | 'errors' = 'diagnostics'): Promise<number[]> {
  return (await analyze(operation, path)).map((found) => ('code' in found ? found.code : 0))
}

const strict = { compilerOptions: { strict: true, noEmit: true } }

test('finds the errors of a file as it is at each question', async () => {
  write({ 'tsconfig.json': strict, 'a.ts': '\nexport const text: string = 1\n', 'b.ts': 'export {}' })
  const [error] = await analyze('diagnostics', 'a.ts')
  expect(error).toEqual({
    severity: 'error',
    code: 2322,
    message: "Type 'number' is not assignable to type 'string'.",
    file: join(root, 'a.ts'),
    line: 1,
    character: 13,
  })
  // The project is open by now, so these answers are right only if the compiler reads the file
  // again each time.
  for (const line of [2, 3, 4]) {
    write({ 'a.ts': `${'\n'.repeat(line)}export const text: string = 1\n` })
    expect(await analyze('diagnostics', 'a.ts')).toMatchObject([{ line }])
  }
  // This file did not exist when the project was opened. The settings name no files, so it belongs
  // to the project as soon as it is there.
  write({ 'new.ts': "import { text } from './a.ts'\ntext.none" })
  expect(await listCodes('new.ts')).toEqual([5097, 2339])
})

// Each row holds a title, the files, the path asked about and the exact codes in their order. Rows
// without settings go through the loose program, where `other.ts` is not loaded, so its error
// cannot appear. The last row guards the check for paths outside the workspace: a name that merely
// starts with two dots is not a way up.
test.each<[string, Record<string, string | object>, string, readonly number[]]>([
  [
    'a folder has its own settings, and those above it do not count',
    {
      'tsconfig.json': strict,
      'loose/tsconfig.json': { compilerOptions: { strict: false } },
      'loose/a.ts': 'export function f(x) { return x }',
    },
    'loose/a.ts',
    [],
  ],
  [
    'settings may come from another file, and ask for JavaScript to be checked',
    {
      'base.json': { compilerOptions: { checkJs: true, noEmit: true } },
      'tsconfig.json': { extends: './base.json' },
      'a.js': 'nix()',
    },
    'a.js',
    [2304],
  ],
  [
    'settings that contradict each other are told of',
    { 'tsconfig.json': { compilerOptions: { module: 'esnext', moduleResolution: 'nodenext' } }, 'a.ts': 'export {}' },
    'a.ts',
    [5110],
  ],
  [
    'settings may hand their files to others',
    {
      'tsconfig.json': { files: [], references: [{ path: './tsconfig.app.json' }] },
      'tsconfig.app.json': { compilerOptions: { strict: true, composite: true }, include: ['src'] },
      'src/a.ts': 'export function f(x) { return x }',
    },
    'src/a.ts',
    [7006],
  ],
  ['JavaScript without settings is not checked', { 'a.js': 'nix()' }, 'a.js', []],
  [
    'without settings, what is declared beside a file counts',
    {
      'types/globals.d.ts': 'declare const VERSION: string\ndeclare module "cats" { export const cat: string }',
      'a.ts': 'import { cat } from "cats"\nexport const text: string = VERSION + cat',
      'other.ts': 'nix()',
    },
    'a.ts',
    [],
  ],
  ['a name may begin with two dots', { '..notes.ts': 'nix()' }, '..notes.ts', [2304]],
])('%s', async (_, files, path, codes) => {
  write(files)
  expect(await listCodes(path)).toEqual(codes)
})

test('reads nothing outside the workspace, which may itself be reached through a link', async () => {
  // The search for settings has to stop at the root. Were it to go on, `a.ts` would fail below on
  // this broken file.
  writeFileSync(join(base, 'tsconfig.json'), '{ nonsense')
  writeFileSync(join(base, 'secret.ts'), 'export const secret = 1')
  symlinkSync(join(base, 'secret.ts'), join(root, 'link.ts'))
  write({ 'a.ts': 'nix()' })
  // The link lies inside and is refused only once its real path is known. The other two are
  // refused by their path alone. Symbols need no project, so the refusal comes from the check of
  // the file itself.
  for (const path of ['link.ts', '../secret.ts', join(base, 'secret.ts')]) {
    await expect(analyze('symbols', path)).rejects.toThrow('LSP path is outside the session workspace')
  }
  const alias = join(base, 'alias')
  symlinkSync(root, alias)
  // Callers may name files through the link, so the path is taken relative to the alias and then
  // applied to the real root.
  const linked = new TypeScriptWorkspace(alias)
  expect(await linked.analyze({ operation: 'diagnostics', path: join(alias, 'a.ts') })).toMatchObject([{ code: 2304 }])
  // The cleanup after each test knows only the shared workspace.
  await linked.close()

  // The file asked about is fine here, but every file of its project must lie inside too.
  write({ 'tsconfig.json': { files: ['a.ts', '../secret.ts'] } })
  await expect(analyze('diagnostics', 'a.ts')).rejects.toThrow('LSP path is outside the session workspace')
  write({ 'tsconfig.json': { files: ['b.ts'] }, 'b.ts': '' })
  await expect(analyze('diagnostics', 'a.ts')).rejects.toThrow('LSP file is not included in project')
  // The project does list `a.ts`, so it is found, and the refusal comes when it is opened.
  write({ 'tsconfig.json': '{ "files": ["a.ts"], "compilerOptions": { "nix": 1 } }' })
  await expect(analyze('diagnostics', 'a.ts')).rejects.toThrow(
    /Invalid LSP project configuration .*Unknown compiler option/,
  )
})

test('lists what a source declares, and where the project uses it', async () => {
  write({
    'a.ts':
      'export class Cat {\n  name = 1\n  purr() {\n    const inner = 1\n    return inner\n  }\n}\nconst [left] = [1]\n',
    'deep/b.js': "import { Cat } from '../a.ts'\nnew Cat().purr()\n",
  })
  // `inner` is missing because it lies in a method's body, and `left` comes out of a pattern.
  expect(await analyze('symbols', 'a.ts')).toEqual([
    { name: 'Cat', kind: 'class', line: 0, character: 13 },
    { name: 'name', kind: 'property', line: 1, character: 2, container: 'Cat' },
    { name: 'purr', kind: 'method', line: 2, character: 2, container: 'Cat' },
    { name: 'left', kind: 'variable', line: 7, character: 7 },
  ])
  expect(await analyze('symbols', 'a.ts', { query: 'PUR' })).toMatchObject([{ name: 'purr' }])

  // Character 3 is in the middle of `purr`, while the answer gives the start of the name, 2. There
  // are no settings, so `deep/b.js` is found only because a question for references loads all
  // sources of the workspace.
  const references = await analyze('references', 'a.ts', { line: 2, character: 3 })
  expect(references).toEqual([
    { file: join(root, 'a.ts'), line: 2, character: 2, text: 'purr() {' },
    { file: join(root, 'deep/b.js'), line: 1, character: 10, text: 'new Cat().purr()' },
  ])
  // The first line has 18 characters. The place right behind the last one still counts, but 19 is
  // refused, although the text goes on with the next line.
  const endOfLine = { line: 0, character: 18 }
  await expect(analyze('references', 'a.ts', endOfLine)).resolves.toBeDefined()
  await expect(analyze('references', 'a.ts', { ...endOfLine, character: 19 })).rejects.toThrow(
    'outside the source file',
  )
  await expect(analyze('references', 'a.ts')).rejects.toThrow('require zero-based line and character')
})

test('unasked, it tells of errors only that the author of the file has made', async () => {
  const files = {
    'tsconfig.json': strict,
    'a.ts': "import 'react'\nimport { a } from 'pkg'\nexport const text: string = 1 + a",
  }
  write({ ...files, 'broken.ts': 'let a = (' })
  // Neither package can be found and no `node_modules` exists, so all errors of types are held
  // back. This needs the folders above the temporary one to have none either.
  expect(await listCodes('a.ts', 'errors')).toEqual([])
  // Errors of syntax do not depend on packages and are told all the same.
  expect(await listCodes('broken.ts', 'errors')).toEqual([1109])
  // An empty folder is enough, since only its existence is checked. The sum adds no third error,
  // because the unresolved `a` is of type any.
  mkdirSync(join(root, 'node_modules'))
  expect(await listCodes('a.ts', 'errors')).toEqual([2882, 2307])
  // The compiler objects to this setting for the whole program, so only syntax is looked at, and
  // that is in order.
  write({ 'tsconfig.json': { compilerOptions: { moduleResolution: 'node' } } })
  expect(await listCodes('a.ts', 'errors')).toEqual([])
})
