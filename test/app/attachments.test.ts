/*
 * Follows attached files through a running application: an upload cut off by a kill and completed
 * after a restart, one that is cancelled, and one whose file changes between choice and sending.
 * The tests watch the session's artifact folder, where the suffix of a file tells its stage: .part
 * while it is being written, .upload.json beside it, and .txt for the finished content. The same
 * folder is looked at across both starts, so the order of the steps matters.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { projectRoot } from '../../tools/process.ts'
import { type Application, Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

/** Makes the page behave as on Windows, where it keeps what it uploads. */
async function openAsOnWindows({ page }: Application): Promise<Page> {
  // Swaps the platform name inside the scripts: on Linux, a comparison with 'win32' becomes one
  // with 'linux' and holds. The route has to be in place before the reload, or the page would keep
  // the scripts it already has.
  await page!.route(/\.js$/, async (route) => {
    const file = join(projectRoot, 'dist', 'page', new URL(route.request().url()).pathname)
    const body = readFileSync(file, 'utf8').replaceAll('win32', process.platform)
    await route.fulfill({ contentType: 'text/javascript', body })
  })
  await page!.reload()
  return page!
}

/** As somebody does in the window of the operating system that opens. */
async function choose(page: Page, file: string): Promise<void> {
  // The protocol takes a path and lets the browser read the file itself, so 40 MB need not pass
  // through the test. The input is found first, because the second command wants a handle to it.
  const devTools = await page.context().newCDPSession(page)
  const { result } = await devTools.send('Runtime.evaluate', {
    expression: 'document.querySelector("input[type=file]")',
  })
  await devTools.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId })
  await devTools.detach()
}

test('a message and its upload go on after the application was killed, and one that is cancelled leaves nothing', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  server.play(['I have read it.'])
  const computer = new Computer()
  const projectPath = join(computer.folder, 'shop')
  mkdirSync(projectPath)
  const log = join(computer.folder, 'server\u202e.log')
  // The line has 12 bytes, and repeat drops the fraction: 3,495,253 lines make 41,943,036 bytes, 4
  // short of 40 MB.
  writeFileSync(log, 'all is well\n'.repeat((40 * 1024 * 1024) / 12))
  const first = await computer.start()
  await connectModels(first, server.url)
  const { id: sessionId } = await ask(first, 'session:create', { projectPath, environmentId: 'local' })
  const folder = join(computer.dataDir, 'sessions', sessionId, 'tool-artifacts')
  // The folder may not exist before the first upload, which counts as no files.
  const listFiles = (suffix: string) =>
    existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(suffix)) : []
  // More than 1 MB has to be on disk, so that a kill strikes in the middle and not before the
  // first bytes.
  const isUnderWay = () => listFiles('.part').some((name) => statSync(join(folder, name)).size > 1024 * 1024)
  // Comes back while the upload is still running, which the callers rely on to interrupt it. Each
  // try looks for up to 5 seconds, about every millisecond.
  const beginUpload = async (page: Page) => {
    for (let tries = 0; tries < 5; tries++) {
      await choose(page, log)
      for (const end = Date.now() + 5_000; Date.now() < end; await sleep(1)) if (isUnderWay()) return
      // On a busy machine, the upload may be over before anybody has looked.
      await page.getByRole('button', { name: /^Remove server/ }).click()
    }
    throw new Error('No upload was seen.')
  }

  const page = await openAsOnWindows(first)
  await page.getByRole('textbox', { name: 'Message' }).fill('Read it')
  // The draft has to be on disk before the kill, or there would be nothing to restore.
  await computer.hasSaved('browser/page-storage.json', 'Read it')
  await beginUpload(page)
  await first.kill()
  // On a busy machine, the browser ends without having saved it.
  await expect.poll(() => computer.listProcesses()).toEqual([])
  // With the browser's own storage gone, the draft that appears after the restart cannot come from
  // there. The processes must have ended first, as they could still write to it.
  rmSync(join(computer.appDataDir, 'browser/Default/Local Storage'), { recursive: true })
  expect(listFiles('.part')).toHaveLength(1)

  const second = await computer.start()
  const next = await openAsOnWindows(second)
  const files = next.getByRole('list', { name: 'Attached files' })
  await files.getByText('40 MB').waitFor()
  expect(listFiles('.upload.json')).toHaveLength(1)
  await next.getByRole('textbox', { name: 'Message' }).getByText('Read it').press('Enter')
  await next.getByText('I have read it.').waitFor()
  await next
    .getByRole('article')
    .getByText(String.raw`server\u{202e}.log`)
    .waitFor()
  const [content = ''] = listFiles('.txt')
  // Comparing the buffers gives one boolean, so a failure does not print a difference of 40 MB.
  expect(readFileSync(join(folder, content)).equals(readFileSync(log))).toBe(true)

  await beginUpload(next)
  // At once: an ordinary click waits for pictures, and the upload may be over by then.
  await next.getByRole('button', { name: String.raw`Stop attaching server\u{202e}.log` }).dispatchEvent('click')
  await expect.poll(() => files.count()).toBe(0)
  await expect.poll(() => listFiles('.part')).toEqual([])
  // Cancelling must remove the second upload alone: the content of the message already sent stays.
  await expect.poll(() => listFiles('.txt')).toEqual([content])

  // Somebody saves a file once more that they have chosen for a new conversation.
  const notes = join(projectPath, 'notes.txt')
  writeFileSync(notes, 'Draft')
  await next.getByRole('button', { name: 'New session', exact: true }).click()
  await choose(next, notes)
  await files.getByText('notes.txt').waitFor()
  // The size tells the versions apart: 'Draft' has 5 bytes, 'Final text' has 10.
  writeFileSync(notes, 'Final text')
  await next.getByRole('textbox', { name: 'Message' }).fill('Read them')
  // Presses Enter anew at each poll, until the message stands in the conversation.
  const isSent = async () => {
    await next.keyboard.press('Enter')
    return next.getByRole('article').getByText('notes.txt').isVisible()
  }
  // Until the page knows the machines, it asks to try again in a moment.
  await expect.poll(isSent).toBe(true)
  // The size stands in JSON that is itself a string of the request, so its quotes carry a
  // backslash once the body is turned into text.
  const hasFinalText = () =>
    server.requests.some(({ body }) => JSON.stringify(body).includes(String.raw`\"sizeBytes\":10`))
  await expect.poll(hasFinalText).toBe(true)
})
