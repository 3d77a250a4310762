/*
 * Checks symbol search from source text to ranked result, and the store of watched folders on
 * which it rests. The table covers what counts as a declaration in each language, reading a single
 * file without the index. The workspace test plays the watcher itself: it changes files on disk
 * and decides what the index is told, which shows what is read again. The last test needs no
 * files.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { findSymbols, watchIndexedFolders } from './index.ts'
import { WatchedFolders } from './watchedFolders.ts'

function write(root: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
}

// Each row holds a file name, whose extension picks the language, its text, and the expected
// symbols in line order. The texts also hold lines that must not match, such as the indented
// `inner` in JavaScript or the macro call in C.
test.each([
  ['a.py', '@cached\nasync def año(x):\n  class Inner:', ['def año', 'class Inner']],
  ['a.js', 'export const one = 1\n  const inner = 1\nlet [two] = []', ['const one']],
  ['a.go', 'package main\nfunc (s *Server) Run() {}\ntype Server struct {', ['func Run', 'type Server']],
  ['a.rs', 'pub(crate) async fn run() {}\nimpl X {\n  pub unsafe trait T {}', ['fn run', 'trait T']],
  [
    'a.cpp',
    'enum class Color { red };\nint main() {}\nA::~A()\nstd::map<int, B*> *a (',
    ['enum class Color', 'function main', 'function A', 'function a'],
  ],
  [
    'a.c',
    'static int help(\ntypedef unsigned int u32;\ntypedef struct node {\nstruct node *next(void);\nconst int max = 1;\nint (*call)(int);\nMACRO(x)',
    ['function help', 'struct node', 'function next'],
  ],
  [
    'a.dart',
    'const int max = 1;\nconst min = 0;\ntypedef Call = void Function();\nvar now;',
    ['const min', 'typedef Call', 'var now'],
  ],
  ['a.kt', 'const val MAX = 1\nval two = 2', ['const val MAX', 'val two']],
  ['A.java', 'public final class A {\n  private static class B {', ['class A', 'class B']],
  ['a.rb', 'module M\n  def self.run', ['module M', 'def run']],
])('finds what %s declares', async (name, text, expected) => {
  const root = useFolder()
  write(root, { [name]: text })
  const found = await findSymbols(root, { path: name })
  expect(found.toSorted((a, b) => a.line - b.line).map((symbol) => `${symbol.kind} ${symbol.name}`)).toEqual(expected)
})

test('a workspace is read once, and then only what has changed', async () => {
  const root = useFolder()
  const watch = vi.fn<Parameters<typeof watchIndexedFolders>[0]>(() => () => {})
  watchIndexedFolders(watch)
  onTestFinished(() => watchIndexedFolders(() => () => {}))
  write(root, {
    'a.py': 'class Cat:\n\nclass CatFood:',
    'deep/b.go': 'type Wildcat struct',
    'deep/er/c.rb': 'class Dog',
  })
  const list = async (name: string, path = '') => (await findSymbols(root, { path, name })).map((found) => found.name)
  // An exact name scores 10, a beginning 5 and any other match 2, so the order is Cat, CatFood,
  // Wildcat.
  expect(await list('cat')).toEqual(['Cat', 'CatFood', 'Wildcat'])
  // Taken now, because the file index starts a watch of its own once single changes are read, and
  // `lastCall` would then be that one.
  const tell = watch.mock.lastCall![1]
  tell('rescan')
  expect(await list('cat', 'deep')).toEqual(['Wildcat'])

  write(root, { 'a.py': 'class Untold:', 'deep/b.go': 'type Tomcat struct', 'new.py': 'class Newcat:' })
  rmSync(join(root, 'deep/er'), { recursive: true })
  // "deep" stands for all below it: `deep/b.go` is read again and Dog goes with its folder. The
  // change of `a.py` is left untold on purpose.
  tell([
    { path: 'deep', kind: 'changed' },
    { path: 'new.py', kind: 'added' },
  ])
  // An empty name gives every symbol the same score, so paths decide the order. Cat is still here,
  // which proves that `a.py` was not read again.
  expect(await list('')).toEqual(['Cat', 'CatFood', 'Tomcat', 'Newcat'])
  tell('rescan')
  expect(await list('')).toEqual(['Untold', 'Tomcat', 'Newcat'])
})

test('where folders take too much room, those stay known that were asked for last', () => {
  const folders = new WatchedFolders((folder) => ({ folder, follow() {} }))
  const shrink = (maxSize: number) => {
    folders.shrink(maxSize, () => 1)
    return folders.list().map(({ folder }) => folder)
  }
  // Asking for "a" again moves it to the end, which leaves the order b, c, a.
  for (const folder of ['a', 'b', 'c', 'a']) folders.get(folder)
  // Each folder measures 1, counted from the newest: a makes 1, c makes 2, and b would make 3, so
  // it goes.
  expect(shrink(2)).toEqual(['c', 'a'])
  // Even a limit of 0 spares the folder that was asked for last.
  expect(shrink(0)).toEqual(['a'])
})
