import { randomUUID } from 'node:crypto'
import { pageOrigin } from './address.ts'
import type { BrowserProcess } from './browserProcess.ts'
import type { PageServer } from './pageServer.ts'
import type { SavedFile } from './shell.ts'

interface Needs {
  browser: BrowserProcess
  server: PageServer
  /** The DevTools session of the page in whose window the person is asked. */
  sessionId: string
  /** Takes the files unasked where nobody would see the question. */
  unseenFolder: string | undefined
}

/** The place of saved files on the page's server. A page that leads there stays as it is. */
export const savedFiles = '/saved/'

/** A failure follows the last progress within this time. A person needs longer to cancel. */
const FAILS_WITHIN_MS = 100

/**
 * Hands the page a download, for which its browser opens the system's own dialog. Answers where the file lies now, or nothing
 * when the person has cancelled.
 */
export async function saveInBrowser({ name, content }: SavedFile, needs: Needs): Promise<string | undefined> {
  const { browser, server, sessionId, unseenFolder } = needs
  const { devTools } = browser
  const path = savedFiles + randomUUID()
  const stopServing = server.serveFile(path, content)
  const { promise: ended, resolve, reject } = Promise.withResolvers<string | undefined>()
  void browser.ended.then((reason) => reject(new Error(reason)))
  // Whatever fails first is told.
  ended.catch(() => {})
  let id: unknown
  let lastProgress = performance.now()
  const stopListening = devTools.listen(({ method, params }) => {
    if (method === 'Browser.downloadWillBegin' && params['url'] === pageOrigin + path) id = params['guid']
    if (method !== 'Browser.downloadProgress' || params['guid'] !== id) return
    const { state, filePath } = params as { state: string; filePath?: string }
    if (state === 'inProgress') lastProgress = performance.now()
    else if (state === 'completed') resolve(filePath ?? name)
    // The browser calls both "canceled", but before a failure it still tells that it goes on.
    else if (performance.now() - lastProgress > FAILS_WITHIN_MS) resolve(undefined)
    else reject(new Error('The browser could not write the file there.'))
  })
  try {
    const click = `Object.assign(document.createElement('a'), ${JSON.stringify({ href: path, download: name })}).click()`
    const behavior = unseenFolder ? { behavior: 'allow', downloadPath: unseenFolder } : { behavior: 'default' }
    await devTools.send('Browser.setDownloadBehavior', { ...behavior, eventsEnabled: true })
    await devTools.send('Runtime.evaluate', { expression: click, userGesture: true }, sessionId)
    return await ended
  } finally {
    stopListening()
    stopServing()
  }
}
