/*
 * Checks where a project's memory may lie and which paths inside it are accepted, using real
 * folders, links and git files on disk. The first tests resolve a directory from settings and
 * environment variables. The next ones map working folders to the repository they belong to,
 * including folders that merely claim one. The last two cover what submodules inherit and how
 * paths are kept within a memory.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { memoryDirectory } from '@loomdesk/ipc/areas/memory'
import { afterEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { MemoryFolders } from './memoryFolders.ts'
import { findCanonicalGitRoot } from './gitRoot.ts'
import { assertSafeMemoryPath } from './memoryPaths.ts'

// Stubbed variables would otherwise reach the next test and change which directory it resolves.
afterEach(() => vi.unstubAllEnvs())

/**
 * The project is /work/blog and the one other known folder is /work/shop, so /work lies around
 * both. The variables are stubbed before anything resolves, since the first answer for a project
 * is cached.
 */
function open(settings: object, environment: Record<string, string> = {}) {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  const base = openTestBase({ settings })
  const folders = new MemoryFolders({ ...base, listKnownFolders: () => ['/work/shop'] })
  return { ...base, folders, resolve: () => folders.resolveSessionMemoryDir('/work/blog') }
}

test('each project has a memory in the home of the engine', () => {
  const { resolve, homeDir } = open({})
  const memoryDir = resolve()
  // The eight hex digits follow the folder's name. Two calls of dirname then strip "memory/" and
  // "blog-…", which leaves the folder of all projects.
  expect(memoryDir).toMatch(/\/blog-[0-9a-f]{8}\/memory\/$/)
  expect(dirname(dirname(String(memoryDir)))).toBe(join(homeDir, 'projects'))
})

// The setting wins over the variable that names a folder, but turning the memory off wins over
// both. The first row also shows that outer spaces and doubled slashes are cleaned up, and that a
// separator is put at the end.
test.each([
  ['a chosen folder', { 'memory.directory': ' /srv//notes/ ' }, {}, '/srv/notes/'],
  ['one that the environment names', {}, { LOOMDESK_MEMORY_DIR: '/srv/notes' }, '/srv/notes/'],
  ['both', { 'memory.directory': '/srv/notes' }, { LOOMDESK_MEMORY_DIR: '/srv/other' }, '/srv/notes/'],
  ['the memory turned off', { 'memory.enabled': false, 'memory.directory': '/srv/notes' }, {}, undefined],
  [
    'only the environment against it',
    { 'memory.directory': '/srv/notes' },
    { LOOMDESK_DISABLE_MEMORY: 'Yes' },
    undefined,
  ],
])('with %s, agents remember in %4$s', (_, settings, environment, expected) => {
  expect(open(settings, environment).resolve()).toBe(expected)
})

// A refused folder gives no memory at all instead of falling back to the default one, and the
// reason is logged exactly once. "/work" is refused because it contains the project.
test.each([
  ['//server/notes', 'apunta a una ruta de red: "//server/notes".'],
  ['notes', 'debe ser una ruta absoluta; se recibió "notes".'],
  ['/', 'apunta a la raíz del sistema o demasiado cerca: "/".'],
  ['/n', 'apunta a la raíz del sistema o demasiado cerca: "/n".'],
  ['/work', 'abriría a los agentes tu carpeta personal, un proyecto o los datos de la aplicación: "/work".'],
])('agents get no memory in %s', (directory, fault) => {
  const { resolve, logged } = open({ 'memory.directory': directory })
  expect(resolve()).toBeUndefined()
  expect(logged).toMatchObject([{ context: { reason: `El ajuste memory.directory ${fault}` } }])
})

test('a memory opens neither the home nor the data of the application to agents, also behind a link', async () => {
  const { root, config, folders, resolve } = open({})
  symlinkSync(join(root, 'home'), join(root, 'link'))
  const memoryDirs: unknown[] = []
  for (const name of ['home', 'link', 'home/.tarvo', 'data/sessions', 'notes', 'home/.tarvo/notes']) {
    await config.set(memoryDirectory, join(root, name))
    // The directory is cached by project path, so without this every round would repeat the answer
    // of the first.
    folders.clearMemoryDirCache()
    memoryDirs.push(resolve())
  }
  const allowed = [`${root}/notes/`, `${root}/home/.tarvo/notes/`]
  expect(memoryDirs).toEqual([undefined, undefined, undefined, undefined, ...allowed])
})

const GIT_CONFIG = '[core]\n\tbare = false\n'

/**
 * Texts may say <root> where git needs an absolute path, since the temporary folder is only known
 * at run time. Answers are cut to the part below it, such as "/shop".
 */
function prepare(files: Record<string, string>, root = useFolder()) {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text.replaceAll('<root>', root))
  }
  const find = (path: string) => findCanonicalGitRoot(join(root, path))?.slice(root.length)
  return { root, find }
}

// The worktree "fix" names its entry in shop/.git, and that entry's gitdir names "fix" back, so
// both count as "/shop". A bare repository stands for itself, as "/blog.git", and a .git file
// without a usable pointer leaves the folder on its own.
test('a repository is the same one from each of its worktrees, and bare ones in one folder stay apart', () => {
  const { find } = prepare({
    'shop/.git/config': GIT_CONFIG,
    'shop/src/a.ts': '',
    'shop/.git/worktrees/fix/gitdir': '<root>/fix/.git\n',
    'fix/.git': 'gitdir: <root>/shop/.git/worktrees/fix\n',
    'blog.git/config': '[core]\n\tbare = true\n',
    // As newer versions of git write it.
    'blog.git/worktrees/blog/gitdir': '../../../blog/.git\n',
    'blog/.git': 'gitdir: ../blog.git/worktrees/blog\n',
    'news/.bare/config': GIT_CONFIG,
    'news/.git': 'gitdir: ./.bare\n',
    'odd/.git': 'nothing',
  })
  expect(['shop/src', 'fix', 'blog', 'news', 'odd'].map(find)).toEqual(['/shop', '/shop', '/blog.git', '/news', '/odd'])
})

// A pointer to another repository is not enough. "b" names a worktree entry of "bank", but that
// entry points back to "fix", so "b" remains "/b". The config in "c/own" claims "bank" as its
// worktree and is not followed there either.
test('an unpacked folder that names the repository of another project stands for itself', () => {
  const { root, find } = prepare({
    'bank/.git/config': GIT_CONFIG,
    'bank/.git/worktrees/fix/gitdir': '<root>/fix/.git\n',
    'a/.git': 'gitdir: ../bank/.git\n',
    'b/.git': 'gitdir: ../bank/.git/worktrees/fix\n',
    'c/.git': 'gitdir: ./own/worktrees/x\n',
    'c/own/worktrees/x/gitdir': '../../../.git',
    'c/own/config': `${GIT_CONFIG}\tworktree = <root>/bank\n`,
    'd/.git': 'gitdir: \0\n',
    'e/a.ts': '',
    'f/.git': 'gitdir: ./own\n',
    // As some programs write it, also where it says nothing new.
    'blog/.git/config': `${GIT_CONFIG}\tworktree = <root>/blog\n`,
  })
  // Opening a pipe for reading waits for a writer, so a lookup that simply read this .git would
  // hang the test.
  execFileSync('mkfifo', [join(root, 'e', '.git')])
  symlinkSync(join(root, 'blog/.git'), join(root, 'f/own'))
  expect(['a', 'b', 'c', 'd', 'e', 'f'].map(find)).toEqual(['/a', '/b', '/c/own', '/d', '/e', '/f'])
})

test('each submodule begins with a copy of what all of them have remembered together', () => {
  const submodule = (name: string) => ({
    [`shop/.git/modules/${name}/config`]: `${GIT_CONFIG}\tworktree = ../../../${name}\n`,
    [`shop/${name}/.git`]: `gitdir: ../.git/modules/${name}\n`,
  })
  const { root, folders } = open({})
  const former = folders.resolveDefaultMemoryDir(join(root, 'shop/.git/modules'))
  prepare({ 'shop/.git/config': GIT_CONFIG, ...submodule('lib'), ...submodule('docs') }, root)
  mkdirSync(former, { recursive: true })
  writeFileSync(join(former, 'MEMORY.md'), 'We use tabs.')

  // Resolving is what makes the copy: a default memory directory inherits the shared text on its
  // first lookup.
  const [lib = '', docs = ''] = ['lib', 'docs'].map((name) => folders.resolveSessionMemoryDir(join(root, 'shop', name)))
  writeFileSync(join(lib, 'MEMORY.md'), 'We use spaces.')
  // Forces a second real lookup, which would otherwise come from the cache. It must not copy the
  // shared text over what "lib" has written since, and "docs" must not see that change.
  folders.clearMemoryDirCache()
  folders.resolveSessionMemoryDir(join(root, 'shop/lib'))
  expect([lib, docs].map((memoryDir) => readFileSync(join(memoryDir, 'MEMORY.md'), 'utf8'))).toEqual([
    'We use spaces.',
    'We use tabs.',
  ])
})

test('no path leads out of a memory', () => {
  const root = useFolder()
  const memoryDir = join(root, 'memory')
  mkdirSync(memoryDir)
  symlinkSync(root, join(memoryDir, 'up'))
  symlinkSync(join(root, 'missing'), join(memoryDir, 'dangling.md'))
  // A file in a folder that does not exist yet is accepted, so new memories can be checked before
  // they are created.
  expect(assertSafeMemoryPath(join(memoryDir, 'new', 'a.md'), memoryDir)).toBe(join(memoryDir, 'new', 'a.md'))
  // Built as a string because join would resolve the ".." before the check saw it.
  expect(() => assertSafeMemoryPath(`${memoryDir}/../a.md`, memoryDir)).toThrow('fuera del directorio de memoria')
  // One link leads to an existing folder outside, the other to a missing target, which a test for
  // existence alone would take for a free name.
  for (const name of ['up/a.md', 'dangling.md']) {
    expect(() => assertSafeMemoryPath(join(memoryDir, name), memoryDir)).toThrow('mediante un enlace simbólico')
  }
})
