import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { DevTools } from './devTools.ts'
import type { EmbeddedDownload } from './shell.ts'

type FoundDownload = Omit<EmbeddedDownload, 'partition'>

interface Progress {
  guid: string
  totalBytes: number
  receivedBytes: number
  state: 'inProgress' | 'completed' | 'canceled'
}

/** What stands behind the id in the name of the file that holds a download's own name. Without it, the download is not whole. */
const NAME_SUFFIX = '.name'

/** Lets a browser put what its pages download into its profile, and tells how that goes. */
export async function followDownloads(
  { devTools, profile, ended }: { devTools: DevTools; profile: string; ended: Promise<unknown> },
  tell: (download: FoundDownload) => void,
): Promise<void> {
  const folder = folderIn(profile)
  removeParts(folder)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const coming = new Map<string, FoundDownload>()
  const end = (download: FoundDownload, state: 'here' | 'broken') => {
    coming.delete(download.id)
    if (state === 'here') keepName(download)
    tell({ ...download, state, percent: undefined })
  }
  const breakOff = () => {
    for (const download of coming.values()) end(download, 'broken')
  }
  devTools.listen(({ method, params }) => {
    if (method === 'Browser.downloadWillBegin') {
      const { guid: id, suggestedFilename: name } = params as { guid: string; suggestedFilename: string }
      const download: FoundDownload = { id, name, path: join(folder, id), state: 'coming' }
      coming.set(id, download)
      tell(download)
    }
    if (method !== 'Browser.downloadProgress') return
    const { guid, totalBytes, receivedBytes, state } = params as unknown as Progress
    const download = coming.get(guid)
    if (!download) return
    if (state !== 'inProgress') {
      end(download, state === 'completed' ? 'here' : 'broken')
      return
    }
    const percent = totalBytes > 0 ? Math.floor((100 * receivedBytes) / totalBytes) : undefined
    if (percent === download.percent) return
    download.percent = percent
    tell({ ...download })
  })
  void ended.then(breakOff)
  await devTools.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  })
}

function keepName({ path, name }: FoundDownload): void {
  try {
    writeFileSync(path + NAME_SUFFIX, name, { mode: 0o600 })
  } catch {
    // On a full disk, the person has it until the application ends.
  }
}

/** Lists the complete downloads. */
export function listDownloads(profile: string): FoundDownload[] {
  const folder = folderIn(profile)
  return readFolder(folder).flatMap((file) => {
    if (!file.endsWith(NAME_SUFFIX)) return []
    const id = file.slice(0, -NAME_SUFFIX.length)
    const path = join(folder, id)
    return existsSync(path) ? { id, path, name: readFileSync(join(folder, file), 'utf8'), state: 'here' } : []
  })
}

export async function removeDownload(profile: string, id: string): Promise<void> {
  const path = join(folderIn(profile), id)
  // Without its name it counts as a part, should the rest fail.
  await rm(path + NAME_SUFFIX, { force: true })
  await rm(path, { force: true })
}

/** A browser that has ended goes on with none of them. */
function removeParts(folder: string): void {
  const files = new Set(readFolder(folder))
  for (const file of files) {
    if (!file.endsWith(NAME_SUFFIX) && !files.has(file + NAME_SUFFIX)) rmSync(join(folder, file), { force: true })
  }
}

function readFolder(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder) : []
}

function folderIn(profile: string): string {
  return join(profile, 'downloads')
}
