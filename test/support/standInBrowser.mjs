// What the application takes for its browser in tests that start it hundreds of times: it draws nothing, and costs a
// tenth. It has the bridge of the page, and runs there what the test sends.

import { createReadStream, writeFileSync, writeSync } from 'node:fs'
import { createServer } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { deserialize, serialize } from 'node:v8'
import { runInThisContext } from 'node:vm'
import { WebSocket } from 'ws'

const readArgument = (name) => process.argv.find((argument) => argument.startsWith(`${name}=`)).slice(name.length + 1)
const profile = readArgument('--user-data-dir')
const url = readArgument('--app')
const { origin, protocol, host } = new URL(url)
const bounds = { left: 60, top: 40, width: 1280, height: 820, windowState: 'normal' }
const results = {
  'Browser.getWindowForTarget': { windowId: 1, bounds },
  'Browser.getWindowBounds': { bounds },
  'Emulation.getScreenInfos': { screenInfos: [{ left: 0, top: 0, width: 1920, height: 1080 }] },
}

function write(message) {
  writeSync(4, `${JSON.stringify(message)}\0`)
}

function receive({ id, method, params, sessionId }) {
  write({ id, result: results[method] ?? {}, sessionId })
  if (method === 'Target.setAutoAttach' && !sessionId) {
    const targetInfo = { type: 'page', targetId: 'page', url }
    write({ method: 'Target.attachedToTarget', params: { sessionId: 'page', targetInfo } })
  }
  if (method === 'Page.addScriptToEvaluateOnNewDocument') {
    runInThisContext(params.source)
    show()
  }
  if (method === 'Target.closeTarget') close()
  if (method === 'Browser.close') process.exit()
}

function close() {
  write({ method: 'Target.targetDestroyed', params: { targetId: 'page' } })
  process.exit()
}

/** Reaches the page's address as the browser does, through the proxy. */
class PageSocket extends WebSocket {
  constructor(_url, protocols) {
    super(`ws://${readArgument('--proxy-server')}/`, protocols, { origin, headers: { host } })
  }
}

Object.assign(globalThis, {
  WebSocket: PageSocket,
  window: globalThis,
  top: globalThis,
  self: globalThis,
  location: { origin, protocol, reload() {} },
  document: { title: '' },
  addEventListener() {},
  reportError: console.error,
  close,
})

const server = createServer(async (request, response) => {
  const { source, argument } = deserialize(await buffer(request))
  response.setHeader('connection', 'close')
  try {
    const value = await runInThisContext(`(${source})`)(argument)
    response.end(serialize({ value }))
  } catch (error) {
    response.end(serialize({ error: String(error) }))
  }
})

/** The page is there, and tests find it as they find that of a real browser. */
function show() {
  server.listen(0, '127.0.0.1', () => {
    writeFileSync(`${profile}/DevToolsActivePort`, `${server.address().port}\n/`)
  })
}

let rest = ''
const commands = createReadStream('', { fd: 3, encoding: 'utf8' })
commands.on('data', (piece) => {
  const messages = (rest + piece).split('\0')
  rest = messages.pop()
  for (const message of messages) receive(JSON.parse(message))
})
// The application is gone.
commands.on('close', () => process.exit())
