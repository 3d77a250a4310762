import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { findBrowser } from '@loomdesk/desktop-shell/browser'

export const headless = !process.env['DISPLAY'] && !process.env['WAYLAND_DISPLAY']

/**
 * Opens a browser window with an empty page, which is the least that any start of the application can cost. Answers the
 * milliseconds from the launch to the page's first script.
 */
export async function openBareWindow(profile: string, use?: (processId: number) => Promise<void>): Promise<number> {
  const here = Promise.withResolvers<number>()
  const server = createServer((request, response) => {
    if (request.url === '/here') here.resolve(performance.now() - start)
    response.setHeader('content-type', 'text/html').end(`<title>bench</title><script>fetch('/here')</script>`)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const start = performance.now()
  const browser = spawn(
    findBrowser() ?? '',
    [
      `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      `--user-data-dir=${profile}`,
      '--no-first-run',
      '--no-default-browser-check',
      ...(headless ? ['--headless'] : []),
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ],
    { stdio: 'ignore' },
  )
  const openedAfter = await here.promise
  await use?.(browser.pid!)
  browser.kill()
  await once(browser, 'exit')
  server.close()
  server.closeAllConnections()
  return openedAfter
}
