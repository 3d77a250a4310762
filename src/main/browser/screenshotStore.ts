import {
  appendFileSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'

const GITIGNORE_ENTRY = '.loomdesk/'
const DEFAULT_MAX_AGE_MS = 30 * 24 * 60 * 60_000

/** The names that pictures get here: the time, the agent, "png". Nothing else is ever removed. */
const ownFile = /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-[\w-]+\.png$/

interface Screenshot {
  workspaceRoot: string
  chatId: string
  agentKey: string
  pngBase64: string
  now?: number
}

/** Keeps a picture in the folder of the agent that took it, so that it can name the file. Answers the path. */
export function saveScreenshot({ workspaceRoot, chatId, agentKey, pngBase64, now = Date.now() }: Screenshot): string {
  // A cloned folder may lead anywhere else.
  const folders = ['.loomdesk', 'screenshots', toSegment(chatId)]
  const folder = folders.reduce((parent, name) => {
    const path = join(parent, name)
    mkdirSync(path, { recursive: true })
    if (!isFolder(path)) throw new Error(`${path} is a link. Screenshots are kept in real folders only.`)
    return path
  }, workspaceRoot)
  const time = new Date(now).toISOString().replaceAll(/[:.]/g, '-')
  const file = join(folder, `${time}-${toSegment(agentKey)}.png`)
  writeFileSync(file, Buffer.from(pngBase64, 'base64'), { flag: 'wx' })
  return file
}

interface Sweep {
  workspaceRoot: string
  /** The sessions that exist. The pictures of all others are deleted. */
  liveChatIds: readonly string[]
  maxAgeMs?: number
  now?: number
}

/** Removes old pictures, and those of conversations that are gone. */
export function sweepScreenshots(sweep: Sweep): void {
  const { workspaceRoot, liveChatIds, maxAgeMs = DEFAULT_MAX_AGE_MS, now = Date.now() } = sweep
  const root = findRoot(workspaceRoot)
  if (root === undefined) return
  const live = new Set(liveChatIds.map(toSegment))
  for (const name of readdirSync(root)) {
    const folder = join(root, name)
    if (isFolder(folder)) removePictures(folder, (file) => !live.has(name) || lstatSync(file).mtimeMs < now - maxAgeMs)
  }
  pruneEmptyDirs(workspaceRoot)
}

export function deleteChatScreenshots(workspaceRoot: string, chatId: string): void {
  const root = findRoot(workspaceRoot)
  const folder = root !== undefined && join(root, toSegment(chatId))
  if (!folder || !isFolder(folder)) return
  removePictures(folder, () => true)
  pruneEmptyDirs(workspaceRoot)
}

/** Keeps the pictures out of commits where the folder has a list of what git ignores. */
export function ensureGitignored(workspaceRoot: string): void {
  const file = join(workspaceRoot, '.gitignore')
  // A cloned folder may link it to any other file. Git follows no such link.
  if (!lstatSync(file, { throwIfNoEntry: false })?.isFile()) return
  const text = readFileSync(file, 'utf8')
  const isIgnored = text.split('\n').some((line) => line.trim().replaceAll(/^\/|\/$/g, '') === '.loomdesk')
  if (isIgnored) return
  appendFileSync(file, `${text === '' || text.endsWith('\n') ? '' : '\n'}${GITIGNORE_ENTRY}\n`)
}

/** The folder of all pictures, unless a link leads to another one. */
function findRoot(workspaceRoot: string): string | undefined {
  const own = join(workspaceRoot, '.loomdesk')
  const root = join(own, 'screenshots')
  return isFolder(own) && isFolder(root) ? root : undefined
}

function removePictures(folder: string, isOld: (file: string) => boolean): void {
  for (const name of readdirSync(folder)) {
    const file = join(folder, name)
    if (ownFile.test(name) && lstatSync(file).isFile() && isOld(file)) rmSync(file, { force: true })
  }
}

function pruneEmptyDirs(workspaceRoot: string): void {
  const root = findRoot(workspaceRoot)
  if (root === undefined) return
  const folders = readdirSync(root).map((name) => join(root, name))
  for (const folder of [...folders.filter(isFolder), root, join(workspaceRoot, '.loomdesk')]) {
    if (readdirSync(folder).length === 0) rmdirSync(folder)
  }
}

function isFolder(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true
}

function toSegment(id: string): string {
  return id.replaceAll(/[^\w-]/g, '_')
}
