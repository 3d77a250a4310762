/*
 * Runs a small site that remembers a visitor by cookie and by local storage, and offers a file.
 * The person signs in and downloads the file, may keep it at some point, and in the end the site
 * is visited without a name to see whether both memories are still there. What was reached before
 * a kill is noted in fields, so that finish demands only what had really been achieved.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { vi } from 'vitest'
import type { Place } from './place.ts'
import type { Undertaking } from './undertaking.ts'

/** A page that is called like whoever has signed in, in either way in which sites remember people. */
const PAGE = `<script>
  const name = new URLSearchParams(location.search).get('name')
  if (name) {
    document.cookie = 'name=' + name + '; max-age=9999'
    localStorage.name = name
  }
  document.title = document.cookie + ' ' + localStorage.name
</script>`

const FILE_BYTES = 20_000_000

/** A person signs in to a site, and keeps a file from there. */
export class BrowserVisit implements Undertaking {
  readonly sessionIds: string[] = []
  readonly #name = randomUUID()
  #hasSignedIn = false
  /**
   * “waits” means that the file has arrived and must still be offered. Once keeping has begun,
   * either outcome is allowed, because a kill can fall before or after the move.
   */
  #download: 'waits' | 'being kept' | undefined
  readonly #site = createServer((request, response) => {
    const isFile = request.url === '/file'
    const headers = isFile
      ? { 'content-disposition': 'attachment; filename="report.bin"' }
      : { 'content-type': 'text/html' }
    response.writeHead(200, headers).end(isFile ? Buffer.alloc(FILE_BYTES) : PAGE)
  })

  async begin({ ask, folder }: Place): Promise<void> {
    // The site belongs to the test and keeps its port while the application is killed and started.
    // Local storage is bound to the port, so another one would look like a new site.
    this.#site.listen(0, '127.0.0.1')
    await once(this.#site, 'listening')
    const { id: sessionId } = await ask('session:create', { environmentId: 'local', projectPath: folder })
    this.sessionIds.push(sessionId)
    await ask('browser:navigate', { sessionId, url: `${this.#url}?name=${this.#name}` })
    await this.#waitForTitle(ask, sessionId, (title) => title.includes(this.#name))
    // Set only after the title has shown the name. If a kill comes earlier, finish doesn't expect
    // the site to know anybody.
    this.#hasSignedIn = true
    await ask('browser:navigate', { sessionId, url: `${this.#url}file` })
    const hasArrived = async () => (await ask('browser:downloads', { sessionId })).downloads[0]?.state === 'here'
    await vi.waitUntil(hasArrived, { timeout: 60_000 })
    this.#download = 'waits'
  }

  /** Keeps the file. */
  async disturb({ ask }: Place): Promise<void> {
    const [sessionId] = this.sessionIds
    if (!sessionId || this.#download !== 'waits') return
    // Noted before the calls, so a kill during them doesn't make the missing offer count as a
    // loss.
    this.#download = 'being kept'
    const { downloads } = await ask('browser:downloads', { sessionId })
    await ask('browser:keepDownload', { sessionId, downloadId: downloads[0]!.downloadId })
  }

  async finish({ ask, home }: Place, hasQuit: boolean): Promise<string[]> {
    const [sessionId] = this.sessionIds
    if (!sessionId) return []
    await ask('browser:navigate', { sessionId, url: this.#url })
    const title = await this.#waitForTitle(
      ask,
      sessionId,
      (text) => text.includes('undefined') || text.includes('name='),
    )
    // When it is killed, a browser forgets its last seconds.
    const isKnown = title === `name=${this.#name} ${this.#name}` || !hasQuit || !this.#hasSignedIn
    const { downloads } = await ask('browser:downloads', { sessionId })
    const isLost = this.#download === 'waits' && downloads.length !== 1
    const folder = join(home, 'Downloads')
    const kept = existsSync(folder) ? readdirSync(folder) : []
    // A shorter file counts as cut only under its final ending. A partial one with another ending
    // is no fault.
    const cut = kept.filter((name) => name.endsWith('.bin') && statSync(join(folder, name)).size < FILE_BYTES)
    return [
      ...(isKnown ? [] : [`A site has forgotten who was signed in, and knows “${title}”.`]),
      ...(isLost ? ['A site has brought a file, and nobody offers it any more.'] : []),
      ...cut.map((name) => `The download ${name} is cut.`),
    ]
  }

  async dispose(): Promise<void> {
    // close alone would leave connections that are still busy open, such as a download under way.
    this.#site.closeAllConnections()
    this.#site.close()
  }

  get #url(): string {
    return `http://127.0.0.1:${(this.#site.address() as AddressInfo).port}/`
  }

  #waitForTitle(ask: Place['ask'], sessionId: string, isWanted: (title: string) => boolean): Promise<string> {
    const findTitle = async () => {
      const { tabs } = await ask('browser:tabList', { sessionId })
      return tabs.map(({ title }) => title).find(isWanted)
    }
    // waitUntil goes on until it gets something truthy and returns it, so the matching title
    // itself is the result. No match gives undefined, and the search is repeated.
    return vi.waitUntil(findTitle, { timeout: 60_000, interval: 100 })
  }
}
