/*
 * Runs the screenshot store and the downloads against real temporary folders, and checks which
 * files are left after each call. Much of it guards files that belong to the person: links inside
 * a clone must not lead a sweep, a deletion or a write out of the workspace, and a kept download
 * must not overwrite anything. The downloads get small hand-made views, while one screenshot test
 * restarts a whole agent world.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { EmbeddedDownload } from '@loomdesk/desktop-shell'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { useFolder } from '../../../test/support/folder.ts'
import { Downloads } from './downloads.ts'
import { deleteChatScreenshots, ensureGitignored, saveScreenshot, sweepScreenshots } from './screenshotStore.ts'

const now = Date.parse('2026-08-12T10:20:30.400Z')
/**
 * Latin1 turns each character into one byte, so the first stays 0x89; UTF-8 would make two bytes
 * of it.
 */
const picture = { agentKey: 'main', pngBase64: Buffer.from('\x89PNG', 'latin1').toString('base64'), now }

test('a screenshot stays while it is new and its conversation is there', () => {
  const workspaceRoot = useFolder()
  const save = (chatId: string, time = now) => saveScreenshot({ workspaceRoot, chatId, ...picture, now: time })
  const first = save('../chat 1')
  // The chat id holds a path step upwards, yet its folder must lie directly below the screenshots
  // folder.
  expect(dirname(dirname(first))).toBe(join(workspaceRoot, '.loomdesk', 'screenshots'))
  expect(basename(first)).toBe('2026-08-12T10-20-30-400Z-main.png')
  expect(readFileSync(first, 'latin1')).toBe('\x89PNG')

  const old = save('../chat 1', now - 5000)
  // utimesSync takes seconds, hence the division. The name and the file's own time now both say
  // 5000 ms of age, over the limit of 4000, while the third picture is new and goes only because
  // its chat is not in the list.
  utimesSync(old, (now - 5000) / 1000, (now - 5000) / 1000)
  const gone = save('gone')
  sweepScreenshots({ workspaceRoot, liveChatIds: ['../chat 1'], maxAgeMs: 4000, now })
  expect([first, old, gone].map((file) => existsSync(file))).toEqual([true, false, false])

  deleteChatScreenshots(workspaceRoot, '../chat 1')
  // With the last chat gone, the empty parent folders must go too. The sweep after it must also
  // bear a workspace that does not exist.
  expect(readdirSync(workspaceRoot)).toEqual([])
  sweepScreenshots({ workspaceRoot: join(workspaceRoot, 'gone'), liveChatIds: [], now })
})

// The link sits at a different depth in each case, and the target has folders and a
// screenshot-like name at several levels, so that a sweep which followed the link would find
// something to delete.
test.each([['.loomdesk'], ['.loomdesk/screenshots'], ['.loomdesk/screenshots/chat']])(
  'a clone whose %s leads to the pictures of the person empties nothing there',
  (link) => {
    const folder = useFolder()
    const home = join(folder, 'pictures')
    mkdirSync(join(home, 'screenshots', 'chat'), { recursive: true })
    const own = ['holiday.png', 'screenshots/holiday.png', 'screenshots/chat/holiday.png']
    const named = '2020-08-12T10-20-30-400Z-main.png'
    for (const file of [...own, named, `screenshots/chat/${named}`]) writeFileSync(join(home, file), '')
    const workspaceRoot = join(folder, 'clone')
    mkdirSync(dirname(join(workspaceRoot, link)), { recursive: true })
    symlinkSync(home, join(workspaceRoot, link), 'junction')

    const before = readdirSync(home, { recursive: true })
    // One round has the chat alive, so that only age counts, and one has no live chat. A limit of
    // 0 with a clock set ahead makes even the files just written too old.
    for (const liveChatIds of [['chat'], []])
      sweepScreenshots({ workspaceRoot, liveChatIds, maxAgeMs: 0, now: Date.now() + 1e6 })
    deleteChatScreenshots(workspaceRoot, 'chat')
    expect(() => saveScreenshot({ workspaceRoot, chatId: 'chat', ...picture })).toThrow('is a link')
    expect(readdirSync(home, { recursive: true })).toEqual(before)
  },
)

test('the next start leaves the screenshots of a folder that conversations know by two names', async () => {
  const { create, restart, root, project } = await openAgentWorld()
  const link = join(root, 'link')
  symlinkSync(project, link, 'junction')
  // Both conversations work in the same folder, but the second knows it by the link. A sweep that
  // took each name for a separate workspace would count the other's pictures as orphans.
  const chats = [await create(), await create('yolo', link)]
  const files = [...chats, 'gone'].map((chatId) =>
    saveScreenshot({ ...picture, workspaceRoot: project, chatId, now: Date.now() }),
  )
  await restart()
  // The sweep may still be running when the restart resolves, so this polls. The picture without a
  // conversation proves that it ran at all.
  await expect.poll(() => files.map((file) => existsSync(file))).toEqual([true, true, false])
})

// A missing last line break is added before the entry, an entry in another spelling counts as
// present, and no list is created where there was none. The second call must change nothing.
test.each([
  ['dist', 'dist\n.loomdesk/\n'],
  ['dist\n', 'dist\n.loomdesk/\n'],
  ['/.loomdesk\n', '/.loomdesk\n'],
  [undefined, undefined],
])('screenshots stay out of commits, and a list %j becomes %j', (before, after) => {
  const folder = useFolder()
  const file = join(folder, '.gitignore')
  if (before !== undefined) writeFileSync(file, before)
  ensureGitignored(folder)
  ensureGitignored(folder)
  expect(existsSync(file) ? readFileSync(file, 'utf8') : undefined).toBe(after)
})

test('a list that a clone links to another file stays as it is', () => {
  const folder = useFolder()
  const own = join(folder, 'settings.json')
  writeFileSync(own, '{}')
  const clone = join(folder, 'clone')
  mkdirSync(clone)
  // Appending through this link would write the entry into the settings file.
  symlinkSync(own, join(clone, '.gitignore'))
  ensureGitignored(clone)
  expect(readFileSync(own, 'utf8')).toBe('{}')
})

test('a kept download replaces nothing, and stays in the folder for it', async () => {
  const folder = useFolder()
  const target = join(folder, 'Downloads')
  const earlier = ['a.txt', 'a.txt', '..\\../.bashrc'].map((name, index): EmbeddedDownload => {
    const id = String(index)
    const path = join(folder, id)
    writeFileSync(path, 'new')
    return { partition: 'of chat', id, name, path, state: 'here' }
  })
  // Only the partition of "chat" has earlier downloads, so asking for the same id under another
  // session finds nothing and is rejected.
  const views = {
    listDownloads: (partition: string) => (partition === 'of chat' ? earlier : []),
    dropDownload: async ({ id }: { id: string }) => rmSync(join(folder, id), { force: true }),
  }
  const downloads = new Downloads(views, (sessionId) => `of ${sessionId}`)
  mkdirSync(target)
  writeFileSync(join(target, 'a.txt'), 'old')
  for (const { downloadId } of downloads.list('chat')) {
    await expect(downloads.keep('other', downloadId, target)).rejects.toThrow('gone')
    await downloads.keep('chat', downloadId, target)
  }
  // "a.txt" is taken, so the first download becomes "a (2).txt" and the second "a (3).txt". The
  // third name loses its path and then its leading dot, which leaves "bashrc".
  expect(readdirSync(target).toSorted()).toEqual(['a (2).txt', 'a (3).txt', 'a.txt', 'bashrc'])
  expect(readFileSync(join(target, 'a.txt'), 'utf8')).toBe('old')
  expect([downloads.list('chat'), readdirSync(folder)]).toEqual([[], ['Downloads']])
})

test('half a file is never kept, and one that was called off stays away', async () => {
  const folder = useFolder()
  const downloads = new Downloads({ listDownloads: () => [], dropDownload: async () => {} }, String)
  const path = join(folder, 'part')
  writeFileSync(path, 'ha')
  const download: EmbeddedDownload = { partition: 'chat', id: '1', name: 'a.txt', path, state: 'coming' }
  downloads.follow('chat', download)
  // The first report has no percent and so registers the download; this one is accepted only
  // because the id is already known.
  downloads.follow('chat', { ...download, percent: 50 })
  expect(downloads.list('chat')).toMatchObject([{ name: 'a.txt', percent: 50 }])
  // The file exists on disk, but its state is still "coming", and that alone must stop it from
  // being kept.
  await expect(downloads.keep('chat', '1', folder)).rejects.toThrow('not there')
  await downloads.drop('chat', '1')
  // A late report carries an id that was dropped and is not a first report, so it must not bring
  // the entry back.
  downloads.follow('chat', { ...download, state: 'broken' })
  expect(downloads.list('chat')).toEqual([])
})
