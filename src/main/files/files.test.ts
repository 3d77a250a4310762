/*
 * Tests folder browsing, file search, the finding of files named in a conversation, and the
 * channels that offer these to the window and to other devices. The tests work on real folders,
 * since much depends on links and on paths that leave a root. They share one tree, so what a test
 * adds is there for the next ones. The last test follows a session's folder through real file
 * events and therefore polls for results.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { EventEnvelope } from '@loomdesk/ipc'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createEvents, LOCAL_DEVICE_ID } from '../ipc/index.ts'
import { browseFolders } from './browseFolders.ts'
import { globFiles } from './globFiles.ts'
import { locateFiles } from './locateFiles.ts'
import { openFiles } from './openFiles.ts'

const base = useFolder(afterAll)
const at = (...path: string[]) => join(base, ...path)

beforeAll(() => {
  // The name user-evil begins with user, so a check that merely compared the beginnings of paths
  // would take it for a part of that folder.
  for (const folder of ['user/Projects/src', 'user/.hidden', 'user/node_modules/x', 'user-evil/secrets']) {
    mkdirSync(at(folder), { recursive: true })
  }
  writeFileSync(at('user/Projects/src/Main.ts'), '')
  writeFileSync(at('user/Projects/README.md'), '')
  writeFileSync(at('user/node_modules/x/main.ts'), '')
  writeFileSync(at('user-evil/secrets/main.key'), '')
  // The first link leads out of the root, the second back to its own parent, where a search that
  // followed links would go round in circles.
  symlinkSync(at('user-evil'), at('user/alias'))
  symlinkSync(at('user/Projects'), at('user/Projects/loop'))
})

test('a person walks through the folders of the allowed roots, and no further', async () => {
  const root = at('user')
  // The parent is null as this is the root itself. The hidden folder, node_modules and the link
  // that leads outside are left out.
  expect(await browseFolders(root, [root])).toMatchObject({
    path: root,
    parent: null,
    folders: [{ name: 'Projects', path: at('user/Projects') }],
  })
  expect((await browseFolders(at('user/Projects'), [root])).parent).toBe(root)
  const readme = { name: 'README.md', path: at('user/Projects/README.md'), sizeBytes: 0 }
  // The ending is compared without regard to case, so .MD finds README.md.
  expect((await browseFolders(at('user/Projects'), [root], '.MD')).files).toEqual([readme])
  // The same folder has a parent once the root lies higher up.
  expect((await browseFolders(root, [dirname(base)])).parent).toBe(base)
  // The alias stays hidden although its target is a root too: the target must lie in a root that
  // also holds the path of the link.
  expect((await browseFolders(root, [root, at('user-evil')])).folders.map(({ name }) => name)).toEqual(['Projects'])

  // The alias passes the check of the path as written and is refused only once its link is
  // resolved.
  for (const outside of [base, at('user-evil'), at('user', '..', 'user-evil'), at('user/alias')]) {
    await expect(browseFolders(outside, [root])).rejects.toThrow('outside the folders this device may browse')
  }
  // This path lies within the root, so it gets past the first check and fails where the real path
  // is looked up.
  await expect(browseFolders(at('user/gone'), [root])).rejects.toThrow('Cannot read directory')
})

test('files of a workspace are found by any parts of their path in order, none of other folders', async () => {
  const found = await globFiles(at('user'), 'MAIN')
  expect(found).toContain('Projects/src/Main.ts')
  expect(found.filter((path) => /node_modules|alias/.test(path))).toEqual([])
  // An empty query matches everything, so that the limit alone decides how many come back.
  expect(await globFiles(at('user'), '', 1)).toHaveLength(1)

  // The parts may leave gaps but must keep their order, which is why the reverse below finds
  // nothing.
  expect(await globFiles(at('user/Projects'), 'sr/main')).toEqual(['src/Main.ts'])
  expect(await globFiles(at('user/Projects'), 'main/sr')).toEqual([])
  mkdirSync(at('user/Projects/src/app'))
  // The query src/view fits both src/app/view and src/view. With room for one, the closer match
  // has to win.
  for (const name of ['app/view', 'view']) writeFileSync(at('user/Projects/src', name), '')
  expect(await globFiles(at('user/Projects'), 'src/view', 1)).toEqual(['src/view'])
})

test('a conversation names files as people do, and much else that looks like one', async () => {
  const root = at('shop')
  mkdirSync(join(root, 'src/api'), { recursive: true })
  mkdirSync(join(root, 'dist'))
  for (const path of ['src/cart.ts', 'src/index.ts', 'src/api/index.ts', 'dist/cart.js'])
    writeFileSync(join(root, path), '')
  writeFileSync(join(root, '.gitignore'), 'dist')
  // Each key is a name as written, each value the file meant or null. The bare index.ts fits two
  // files, so it names neither, while api/index.ts fits one. A file that Git ignores is still
  // found, but not one outside the root, though it exists.
  const meant = new Map([
    ['src/cart.ts', 'src/cart.ts'],
    ['./cart.ts', 'src/cart.ts'],
    [join(root, 'src/cart.ts'), 'src/cart.ts'],
    ['api/index.ts', 'src/api/index.ts'],
    ['dist/cart.js', 'dist/cart.js'],
    ['index.ts', null],
    ['console.log', null],
    ['src', null],
    ['../user-evil/secrets/main.key', null],
  ])
  expect(await locateFiles(root, [...meant.keys()])).toEqual([...meant.values()])
})

test('before there is a session, the window finds files in any folder, another device only in those in use', async () => {
  const { channels } = openFiles({
    broadcast() {},
    onEvent: () => () => {},
    sessions: { access: { write: async (_, work) => work() }, resolveFolder: () => at('user') },
    listKnownFolders: () => [at('user/Projects')],
  })
  const find = (folder: string, deviceId: string) => channels['fs:glob'].handle({ folder, query: 'main' }, { deviceId })
  expect(await find(at('user-evil'), LOCAL_DEVICE_ID)).toEqual(['secrets/main.key'])
  expect(await find(at('user/Projects'), 'phone')).toEqual(['src/Main.ts'])
  // The first folder is the parent of a known one, which does not open it to another device.
  for (const folder of [at('user'), at('user/Projects/../../user-evil')]) {
    await expect(find(folder, 'phone')).rejects.toThrow('outside the folders this device may browse')
  }
  const show = async (folder: string, path: string) =>
    channels['fs:readAttachment'].handle({ folder, path }, { deviceId: 'phone' })
  // No a.png exists in either place, so the message shows that the refusal is about the place and
  // not about a missing file.
  await expect(show(at('user'), 'a.png')).rejects.toThrow('lies in no folder that you work in')
  await expect(show(at('user/Projects'), '../a.png')).rejects.toThrow('lies in no folder that you work in')
})

test('an interface hears what changes in the folder of the session that it shows, also when that moves', async () => {
  const events: EventEnvelope[] = []
  const { broadcast, onEvent } = createEvents({ log: { warn() {} } })
  onTestFinished(onEvent((event) => events.push(event)))
  // A rescan carries no list of files, so it is ruled out before the changes are searched.
  const heard = (path: string) =>
    events.some(
      ({ kind, payload }) =>
        kind === 'files-changed' && payload.changes !== 'rescan' && payload.changes.some((file) => file.path === path),
    )
  const folders = ['before', 'after'].map((name) => at(name))
  for (const folder of folders) mkdirSync(folder)
  // resolveFolder reads this variable at each call, so a new value moves the session.
  let folder = folders[0]!
  const { channels, dispose } = openFiles({
    broadcast,
    onEvent,
    sessions: { access: { write: async (_, work) => work() }, resolveFolder: () => folder },
    listKnownFolders: () => [],
  })
  onTestFinished(dispose)
  channels['fs:follow'].handle({ sessionId: 's1' }, { deviceId: 'phone' })
  // The first event shows that following has begun; a file written earlier could be missed.
  await expect.poll(() => events.length).toBe(1)
  writeFileSync(join(folder, 'a.txt'), '')
  await expect.poll(() => heard('a.txt')).toBe(true)

  folder = folders[1]!
  const payload = { state: 'idle', pendingApproval: false, title: 'Shop', workspaceRoot: folder } as const
  // The folder is switched before this event, so that whoever looks it up on hearing it gets the
  // new one.
  broadcast({ kind: 'session-state', sessionId: 's1', payload })
  // The move has to bring a rescan, as what was known of the old folder says nothing about the new
  // one. Only then is b.txt written.
  await expect
    .poll(() => events.filter(({ kind }) => kind === 'files-changed').at(-1)?.payload)
    .toEqual({ changes: 'rescan' })
  writeFileSync(join(folder, 'b.txt'), '')
  await expect.poll(() => heard('b.txt')).toBe(true)
})
