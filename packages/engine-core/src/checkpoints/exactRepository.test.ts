/*
 * Runs captures and restores against real git repositories and compares the bytes on the disk and
 * the trees that git can show. The sequence is capture, change, capture again, restore, since a
 * restore starts from the tree that the latest capture has answered. The cases cover attributes
 * that would alter contents, files kept by an LFS filter, and an earlier index that can no longer
 * be used. Stubs of the environment are the only state that could pass from one test to the next.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { createRepository, gitIn } from '../../../../test/support/repository.ts'
import { ExactRepository } from './exactRepository.ts'

afterEach(() => vi.unstubAllEnvs())

/** Keeps files in a folder of their own, and notes for which it was started. */
const GIT_LFS = `#!/bin/sh
storage=$(git config lfs.storage); storage=\${storage:-$(git rev-parse --git-common-dir)/lfs}; mkdir -p "$storage"
echo "$3" >> "$LFS_TRACE"
if [ "$1" = clean ]; then
  cat > "$storage/new"; id=$(git hash-object --no-filters "$storage/new"); mv "$storage/new" "$storage/$id"; echo "lfs $id"
else
  read -r _ id; cat "$storage/$id"
fi
`

test('files come back byte for byte, whatever the repository says of them, and only those that it tracks or shows', async () => {
  const folder = useFolder()
  // Each rule would alter bytes on the way in or out: line ends, "$Id$", a filter and an encoding.
  const attributes = '* text=auto\n*.txt ident filter=loud\n*.ps1 text working-tree-encoding=UTF-16LE eol=crlf\n'
  const project = createRepository(join(folder, 'project'), { '.gitattributes': attributes, '.gitignore': 'dist\n' })
  const files = {
    'run.bat': Buffer.from('one\r\ntwo\r\n'),
    'mixed.txt': Buffer.from('$Id$\r\ntwo\n'),
    'a.ps1': Buffer.from('one\ntwo\r\n', 'utf16le'),
    'dist/kept.js': Buffer.from('kept\r\n'),
    'dist/made.js': Buffer.from('made'),
    'local.yml': Buffer.from('password: 1'),
    '.env': Buffer.from('KEY=1'),
    'new.md': Buffer.from('new\r\n'),
    'large.bin': Buffer.alloc(100_000),
    'large.csv': Buffer.from('a,b\r\n'.repeat(20_000)),
  }
  const write = (change: (text: Buffer) => Buffer) => {
    mkdirSync(join(project.folder, 'dist'), { recursive: true })
    for (const [name, text] of Object.entries(files)) writeFileSync(join(project.folder, name), change(text))
  }
  const read = () => Object.keys(files).map((name) => readFileSync(join(project.folder, name)).toString('latin1'))
  // Valid UTF-16LE, since git refuses to add "a.ps1" when it cannot convert it from the encoding
  // that its attribute names.
  write(() => Buffer.from('committed\n', 'utf16le'))
  project.git('add', '--force', 'run.bat', 'mixed.txt', 'a.ps1', 'dist/kept.js', 'local.yml')
  project.git('commit', '--quiet', '--message=Files')
  project.git('update-index', '--assume-unchanged', 'local.yml')
  // Set only after the commit. It has no smudge beside it, so text that went through it would come
  // back in capitals.
  project.git('config', 'filter.loud.clean', 'tr a-z A-Z')
  // A place for ignored files other than ".gitignore", which the separate git directory must take
  // over as well.
  writeFileSync(join(project.folder, '.git/info/exclude'), '.env\n')
  write((text) => text)
  project.git('add', 'large.bin', 'large.csv')
  const before = read()

  // The first session starts from what the repository tracks, the second from the index that the
  // first has left. Before the third, "update-index" rewrites the repository's own index, so the
  // noted state no longer fits and "local.yml" must lose its skip mark.
  for (const session of ['first', 'second', 'third']) {
    if (session === 'third') project.git('update-index', '--no-assume-unchanged', 'local.yml')
    const ofPerson = ['dist/made.js', '.env', ...(session === 'third' ? [] : ['local.yml'])]
    const exact = new ExactRepository({ folder: project.folder, root: join(folder, 'checkpoints', session) })
    const { tree } = await exact.capture()
    // The 18 bytes of "a.ps1" become 19, which is no whole number of UTF-16 units, so this also
    // fails if its encoding is still applied.
    write((text) => Buffer.concat([text, Buffer.from('!')]))
    const changed = read()
    const { tree: after } = await exact.capture()
    // The project's own git can read both trees because their objects lie in its repository.
    const differences = project.git('diff-tree', '-r', '--name-only', tree, after).split('\n')
    const ofAgent = Object.keys(files).filter((name) => !ofPerson.includes(name))
    expect(differences.toSorted()).toEqual(ofAgent.toSorted())
    await exact.restore(after, tree)
    // Files of the person keep the added "!", as no tree holds their change. All others are as
    // before.
    expect(read()).toEqual(Object.keys(files).map((name, at) => (ofPerson.includes(name) ? changed : before)[at]))
    write((text) => text)
  }
})

test.each(['sha1', 'sha256'])('a repository with %s and Git LFS takes no large files in', async (format) => {
  const folder = useFolder()
  const programs = join(folder, 'programs')
  mkdirSync(programs)
  // Stands in for the real program and writes its third argument, the path from "%f", to the
  // trace. The folder comes first in PATH, so git finds this one.
  writeFileSync(join(programs, 'git-lfs'), GIT_LFS)
  chmodSync(join(programs, 'git-lfs'), 0o755)
  vi.stubEnv('PATH', programs + delimiter + process.env.PATH)
  vi.stubEnv('LFS_TRACE', join(folder, 'trace'))
  const project = join(folder, 'project')
  gitIn(folder, 'init', '--quiet', `--object-format=${format}`, project)
  for (const name of ['clean', 'smudge']) gitIn(project, 'config', `filter.lfs.${name}`, `git-lfs ${name} -- %f`)
  const write = (name: string, text: string) => writeFileSync(join(project, name), text)
  const read = (name: string) => readFileSync(join(project, name), 'utf8')
  write('.gitattributes', '*.psd filter=lfs -text\n')
  write('a.psd', 'picture')
  write('b.psd', 'other picture')
  // Git looks again into files that are as new as its index.
  for (const name of ['a.psd', 'b.psd']) utimesSync(join(project, name), 1e9, 1e9)
  gitIn(project, 'add', '--all')
  // Adding the files has run the filter. Without "force", this fails if it has not, and from here
  // on the trace shows only later runs.
  rmSync(join(folder, 'trace'))

  const exact = new ExactRepository({ folder: project, root: join(folder, 'checkpoints/session') })
  const { tree } = await exact.capture()
  // Both files are known by the times in the repository's index, so neither is read through the
  // filter.
  expect(existsSync(join(folder, 'trace'))).toBe(false)
  write('a.psd', 'changed picture')
  const { tree: after } = await exact.capture()
  expect(gitIn(project, 'show', `${after}:a.psd`)).toMatch(/^lfs \w+$/)
  await exact.restore(after, tree)
  expect([read('a.psd'), read('b.psd')]).toEqual(['picture', 'other picture'])
  expect(read('../trace')).not.toContain('b.psd')
})

// In each case "a.txt" stays untouched after the first capture, so git has no reason of its own to
// read it again. Only the second attempt, which starts without the old index, stores its contents
// anew.
test.each([
  {
    what: 'git has cleared away',
    harm: ({ git }: ReturnType<typeof createRepository>) => git('prune', '--expire=now'),
  },
  { what: 'a damaged index says', harm: (_: unknown, index: string) => truncateSync(index, 100) },
  { what: 'an emptied index says', harm: (_: unknown, index: string) => truncateSync(index) },
])('files are taken in anew, whatever $what of an earlier capture', async ({ harm }) => {
  const folder = useFolder()
  const project = createRepository(join(folder, 'project'), { '.gitattributes': '* text=auto\n' })
  const exact = new ExactRepository({ folder: project.folder, root: join(folder, 'checkpoints/session') })
  project.write({ 'a.txt': 'one\r\n', 'b.txt': 'one\r\n' })
  await exact.capture()
  harm(project, exact.indexPath)
  project.write({ 'b.txt': 'two\r\n' })
  const { tree } = await exact.capture()
  expect(project.git('show', `${tree}:a.txt`)).toBe('one')
})
