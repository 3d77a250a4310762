import { existsSync, readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join, parse } from 'node:path'
import type { EmbeddedDownload, EmbeddedViews } from '@loomdesk/desktop-shell'
import { copyNewFile, removeHalfWrittenFiles } from '@loomdesk/engine-shared/storage'
import type { BrowserDownload } from '@loomdesk/ipc/areas/browser'

/** The files that pages bring, until the person keeps them or not. */
export class Downloads {
  readonly #views: Pick<EmbeddedViews, 'dropDownload' | 'listDownloads'>
  /** The downloads of each session by their ids. */
  readonly #sessions = new Map<string, Map<string, EmbeddedDownload>>()
  readonly #nameOwnPartition: (sessionId: string) => string

  constructor(
    views: Pick<EmbeddedViews, 'dropDownload' | 'listDownloads'>,
    nameOwnPartition: (sessionId: string) => string,
  ) {
    this.#views = views
    this.#nameOwnPartition = nameOwnPartition
  }

  list(sessionId: string): BrowserDownload[] {
    return [...this.#of(sessionId).values()].map(({ id, name, state, percent }) => ({
      downloadId: id,
      name: ownName(name),
      state,
      percent,
    }))
  }

  follow(sessionId: string, download: EmbeddedDownload): void {
    const downloads = this.#of(sessionId)
    // The person may have called it off.
    if (download.state === 'coming' && download.percent === undefined) downloads.set(download.id, download)
    else if (downloads.has(download.id)) downloads.set(download.id, download)
  }

  /** Answers where it lies now. Nothing that is there is replaced. */
  async keep(sessionId: string, downloadId: string, folder = findDownloadsFolder()): Promise<string> {
    const { name, path, state } = this.#require(sessionId, downloadId)
    // Those of a private profile go with it.
    if (state !== 'here' || !existsSync(path)) throw new Error('This file is not there.')
    await mkdir(folder, { recursive: true })
    removeHalfWrittenFiles(folder)
    const { name: stem, ext } = parse(ownName(name))
    for (let number = 1; ; number++) {
      const target = join(folder, number === 1 ? stem + ext : `${stem} (${number})${ext}`)
      if (existsSync(target)) continue
      await copyNewFile(path, target)
      await this.drop(sessionId, downloadId)
      return target
    }
  }

  async drop(sessionId: string, downloadId: string): Promise<void> {
    const download = this.#require(sessionId, downloadId)
    this.#of(sessionId).delete(downloadId)
    await this.#views.dropDownload(download)
  }

  #require(sessionId: string, downloadId: string): EmbeddedDownload {
    const download = this.#of(sessionId).get(downloadId)
    if (!download) throw new Error('This download is gone.')
    return download
  }

  /** Finds the downloads of a session, with those that an earlier run has left. */
  #of(sessionId: string): Map<string, EmbeddedDownload> {
    let downloads = this.#sessions.get(sessionId)
    if (!downloads) {
      const earlier = this.#views.listDownloads(this.#nameOwnPartition(sessionId))
      downloads = new Map(earlier.map((download) => [download.id, download]))
      this.#sessions.set(sessionId, downloads)
    }
    return downloads
  }
}

/** Reduces a name from outside, which may hold a path, to a file's name. */
function ownName(name: string): string {
  return basename(name.replaceAll('\\', '/')).replace(/^\.+/, '') || 'download'
}

/** Finds the person's folder for downloads. On Linux it has a name in their language. */
function findDownloadsFolder(): string {
  const home = homedir()
  const settings = join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs')
  const [, path] = (existsSync(settings) && /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readFileSync(settings, 'utf8'))) || []
  return path?.replace('$HOME', home) ?? join(home, 'Downloads')
}
