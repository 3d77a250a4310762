/*
 * It prints HTML to PDF and captures it as a picture, and checks that the page can neither run
 * scripts nor fetch anything from outside itself. A secret file and a counting server are the
 * bait: the text of the one must not appear in print, and the other must see no connection.
 * Temporary folders are watched from before the printer exists until it is disposed of.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { PagePrinter } from '@loomdesk/desktop-shell/printer'
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../support/folder.ts'

async function readPdf(bytes: Uint8Array) {
  // The bytes are copied because pdf.js may take over the buffer it is given.
  const document = await getDocument({ data: new Uint8Array(bytes) }).promise
  const pages = await Promise.all(Array.from({ length: document.numPages }, (_, index) => document.getPage(index + 1)))
  const texts = await Promise.all(pages.map((page) => page.getTextContent()))
  // Only links on the first page are read. One with a target in the document is reported as
  // inside, one without any target as nowhere.
  const links = (await pages[0]!.getAnnotations()) as { url?: string; dest?: unknown }[]
  const text = texts.flatMap(({ items }) => items.map((item) => ('str' in item ? item.str : ''))).join(' ')
  return { text, links: links.map(({ url, dest }) => url ?? (dest ? 'inside' : 'nowhere')), pages: pages.length }
}

test('a page becomes a file, and reaches nothing but what stands in it', async () => {
  const folder = useFolder()
  const temporary = join(folder, 'tmp')
  mkdirSync(temporary)
  vi.stubEnv('TMPDIR', temporary)
  // This folder is there before the printer is. Later only the one with the number of this process
  // may be found.
  mkdirSync(join(temporary, 'loomdesk-printing-999999999-left'))
  const secret = join(folder, 'secret.html')
  writeFileSync(secret, 'A secret')
  let calls = 0
  // It works below HTTP, so that even a preconnect, which sends no request, would be counted.
  const server = createServer((socket) => {
    calls++
    socket.destroy()
  }).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const printer = new PagePrinter({ crashDumpsDir: folder })
  onTestFinished(() => printer.dispose())

  // The page tries a refresh, a preconnect, an image, frames and a script. The break before the
  // last paragraph makes two pages, with the first link leading to the second.
  const page = (refresh: string) => `<!doctype html>
    <head><meta http-equiv="refresh" content="0;url=${refresh}"><link rel="preconnect" href="${url}"></head>
    <a href="#end">Contents</a> <a href="https://example.com/">Outside</a>
    <img src="${url}/a.png"><iframe src="${url}"></iframe><iframe src="file://${secret}"></iframe>
    <script>document.write('A script')</script><noscript>Static</noscript>
    <p id="end" style="break-before: page">The end</p>`
  const printed = await Promise.all([`file://${secret}`, url].map((refresh) => printer.print(page(refresh))))
  for (const file of printed) {
    const { text, links, pages } = await readPdf(file)
    expect(text).toMatch(/Contents.*Outside.*Static.*The end/s)
    // The word script would be in the text if the script had run, whereas Static, expected above,
    // shows only where scripts are off.
    expect(text).not.toMatch(/secret|script/)
    expect([links, pages]).toEqual([['inside', 'https://example.com/'], 2])
  }
  expect(calls).toBe(0)

  const picture = await printer.capture('<body style="margin:0;height:9999px;background:#f00">', {
    width: 400,
    height: 321,
  })
  const { data, info } = await sharp(picture).removeAlpha().raw().toBuffer({ resolveWithObject: true })
  // The page is far taller than the 321 pixels asked for, so the size shows that it was cut. The
  // last three bytes are the bottom right pixel, which must be pure red.
  expect([info.width, info.height, ...data.subarray(-3)]).toEqual([400, 321, 255, 0, 0])

  const [left, ...others] = readdirSync(temporary).filter((name) => name.startsWith('loomdesk-printing-'))
  expect([left, others]).toEqual([expect.stringContaining(`-${process.pid}-`), []])
  // The hook registered above calls dispose once more after the test, so a second call has to be
  // harmless.
  await printer.dispose()
  expect(readdirSync(temporary).filter((name) => name.startsWith('loomdesk-printing-'))).toEqual([])
})
