/*
 * Serves a few small pages from memory, picked by path, and keeps no state of its own: who is
 * signed in is told by the cookie alone. Without it, "/" is a door whose button opens the sign-in
 * window. That window sets the cookie, posts a message to its opener and closes, and the door
 * reloads and comes back as the shop. The shop reports most of what is done on it to the console,
 * where a test can read it in order.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

/** A shop that calls itself after whoever is signed in. Its card form belongs to another site, and members have a password. */
export async function startShopSite(): Promise<string> {
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '', 'http://localhost')
    const name = /who=(\w+)/.exec(request.headers.cookie ?? '')?.[1]
    const card = `http://127.0.0.1:${(server.address() as AddressInfo).port}/card`
    const pages: Record<string, string> = {
      '/': name === undefined ? door : shop(name, card),
      '/sign-in': bigButton('I am Anna', "opener.postMessage('signed in', '*'); window.close()"),
      '/member': 'gold',
      '/receipt': 'Paid',
      '/card': `<input aria-label="Card"><button onclick="parent.postMessage('paid with ' + document.querySelector('input').value, '*')">Pay</button>`,
    }
    response.setHeader('content-type', 'text/html')
    const isMember = request.headers.authorization === `Basic ${btoa('anna:secret')}`
    // The 401 with this header is what makes a browser ask for a name and a password. Returning
    // here keeps the code below from answering a second time.
    if (pathname === '/member' && !isMember) {
      response.setHeader('www-authenticate', 'Basic')
      response.writeHead(401).end()
      return
    }
    // As an attachment, the answer is downloaded and not shown.
    if (pathname === '/receipt') response.setHeader('content-disposition', 'attachment; filename=receipt.txt')
    // Without a date, so it would end with the browser.
    if (pathname === '/sign-in') response.setHeader('set-cookie', 'who=Anna')
    response.writeHead(pages[pathname] === undefined ? 404 : 200).end(pages[pathname])
  })
  // Port 0 lets the system choose a free one. address() is null until the server listens, so the
  // address below may be built only after this.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    // close() by itself only stops new connections and leaves those in use open.
    server.closeAllConnections()
    server.close()
  })
  return `http://localhost:${(server.address() as AddressInfo).port}/`
}

/** Whoever clicks anywhere hits it. */
function bigButton(text: string, script: string): string {
  // The script stands inside a double-quoted attribute, so it may contain single quotes only.
  return `<title>${text}</title><button style="position:fixed;inset:0;width:100%" onclick="${script}">${text}</button>`
}

const door = `${bigButton('Nobody', "window.open('/sign-in', 'sign-in', 'width=300,height=300')")}
  <script>onmessage = () => location.reload()</script>`

/**
 * Each control is awkward in its own way: the checkbox has no size and is reached by its label,
 * Order lies 3000 pixels down, and the banner covers everything until it is accepted. A double
 * click copies one content in two formats, and a paste puts the formats it finds into the title.
 * With the right password, the fetch logs "member gold".
 */
const shop = (name: string, card: string) => `<title>${name}</title>
  <select aria-label="Size" onchange="console.log('size ' + this.value)"><option>Small<option>Large</select>
  <input type="checkbox" id="wrap" style="position:absolute;width:0;height:0;opacity:0" onchange="console.log('wrapped')">
  <label for="wrap">Gift wrap</label>
  <input aria-label="Street" value="old" onchange="console.log('street ' + this.value)">
  <iframe src="${card}"></iframe>
  <button disabled>Gift</button>
  <button onclick="alert('Thank you')">Thanks</button>
  <div style="height:3000px"></div>
  <button onclick="console.log('ordered')">Order</button>
  <div id="banner" style="position:fixed;inset:0;background:beige"><button onclick="banner.remove()">Accept</button></div>
  <script>
    onmessage = ({ data }) => console.log(data)
    document.ondblclick = () => {
      const forms = { 'text/plain': 'Gift', 'text/html': '<b>Gift</b>' }
      const blobs = Object.entries(forms).map(([type, text]) => [type, new Blob([text], { type })])
      navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))])
    }
    document.onpaste = ({ clipboardData }) => (document.title = clipboardData.types.join(' '))
    fetch('/member').then(async (answer) => console.log('member ' + (await answer.text())))
  </script>`
