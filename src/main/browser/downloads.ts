import { randomUUID } from 'node:crypto'
import { constants, existsSync, readFileSync } from 'node:fs'
import { copyFile, mkdir, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join, parse } from 'node:path'
import type { BrowserDownload } from '@loomdesk/ipc/areas/browser'

interface WaitingDownload extends BrowserDownload {
  sessionId: string
  path: string
}

/** The files that pages have brought, until the person keeps them or not. */
export class Downloads {
  readonly #waiting = new Map<string, WaitingDownload>()

  list(sessionId: string): BrowserDownload[] {
    return [...this.#waiting.values()]
      .filter((download) => download.sessionId === sessionId)
      .map(({ downloadId, name }) => ({ downloadId, name }))
  }

  add(sessionId: string, { name, path }: { name: string; path: string }): void {
    const downloadId = randomUUID()
    // A name from outside may hold a path.
    const ownName = basename(name.replaceAll('\\', '/')).replace(/^\.+/, '') || 'download'
    this.#waiting.set(downloadId, { downloadId, sessionId, name: ownName, path })
  }

  /** Answers where it lies now. Nothing that is there is replaced. */
  async keep(sessionId: string, downloadId: string, folder = findDownloadsFolder()): Promise<string> {
    const { name, path } = this.#require(sessionId, downloadId)
    await mkdir(folder, { recursive: true })
    const { name: stem, ext } = parse(name)
    for (let number = 1; ; number++) {
      const target = join(folder, number === 1 ? name : `${stem} (${number})${ext}`)
      if (existsSync(target)) continue
      await copyFile(path, target, constants.COPYFILE_EXCL)
      await this.drop(sessionId, downloadId)
      return target
    }
  }

  async drop(sessionId: string, downloadId: string): Promise<void> {
    const { path } = this.#require(sessionId, downloadId)
    this.#waiting.delete(downloadId)
    await rm(path, { force: true })
  }

  #require(sessionId: string, downloadId: string): WaitingDownload {
    const download = this.#waiting.get(downloadId)
    if (download?.sessionId !== sessionId) throw new Error('This download is gone.')
    return download
  }
}

/** On Linux it has a name in the person's language. */
function findDownloadsFolder(): string {
  const home = homedir()
  const settings = join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs')
  const [, path] = (existsSync(settings) && /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readFileSync(settings, 'utf8'))) || []
  return path?.replace('$HOME', home) ?? join(home, 'Downloads')
}
