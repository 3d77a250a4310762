/*
 * Shows a question as a page in a browser window and turns what happens there into a boolean. The
 * page is served before the browser starts, its script calls a binding named answer, and the
 * DevTools listener settles the promise that askInWindow awaits. Accepting gives true; refusing,
 * closing the window or the end of the browser gives false. Afterwards the listener, the window
 * and the served page are given up in that order, also after an error.
 */
import { pageOrigin } from './address.ts'
import type { BrowserProcess } from './browserProcess.ts'
import type { PageServer } from './pageServer.ts'
import type { Rectangle, ShellQuestion } from './shell.ts'

const [cssWidth, cssHeight] = [460, 190]
const path = '/question'

/** The address of a question. A browser that starts with it shows nothing else. */
export const questionUrl = pageOrigin + path

interface QuestionNeeds {
  server: PageServer
  /** Called once the question can be shown. */
  startBrowser(): Promise<BrowserProcess>
  /** Answers what the question is to stand in the middle of. */
  findSurroundings(): Promise<Rectangle>
  zoom: number
}

/** Asks in a small window of its own. Closing it refuses. */
export async function askInWindow(question: ShellQuestion, needs: QuestionNeeds): Promise<boolean> {
  const { server, startBrowser, findSurroundings, zoom } = needs
  const stopServing = server.serveDocument(path, describe(question))
  try {
    const browser = await startBrowser()
    const { devTools } = browser
    const { targetId, sessionId } = await browser.open(questionUrl)
    const { promise: answered, resolve } = Promise.withResolvers<boolean>()
    // Without this, a browser that ends before an answer could leave the promise waiting for ever.
    void browser.ended.then(() => resolve(false))
    const stopListening = devTools.listen(({ method, params, sessionId: from }) => {
      const isAnswer = method === 'Runtime.bindingCalled' && from === sessionId
      const isClosed = method === 'Target.targetDestroyed' && params['targetId'] === targetId
      // A destroyed target brings no payload, so it counts as a refusal, just like the payload
      // 'refuse'. Only the first resolve has an effect.
      if (isAnswer || isClosed) resolve(params['payload'] === 'accept')
    })
    try {
      const { windowId } = await devTools.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
      const around = await findSurroundings()
      // With a zoom of 1.5 the window is 690 by 285. Over surroundings at x 100 that are 1000
      // wide, left is 100 + (1000 - 690) / 2 = 255.
      const [width, height] = [Math.round(cssWidth * zoom), Math.round(cssHeight * zoom)]
      const left = Math.round(around.x + (around.width - width) / 2)
      const top = Math.round(around.y + (around.height - height) / 2)
      await Promise.all([
        devTools.send('Runtime.enable', {}, sessionId),
        devTools.send('Runtime.addBinding', { name: 'answer' }, sessionId),
        devTools.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } }),
      ])
      // Awaited here, because a bare return would run the finally blocks at once and close the
      // window before anyone could answer.
      return await answered
    } finally {
      stopListening()
      browser.close(targetId)
    }
  } finally {
    stopServing()
  }
}

/**
 * Without a refuse label there is a single button, yet Escape and closing the window still refuse.
 */
function describe({ title, message, accept, refuse, preselected = 'accept' }: ShellQuestion): string {
  const button = (answer: 'accept' | 'refuse', label: string) =>
    `<button value="${answer}"${answer === preselected ? ' autofocus' : ''}>${escape(label)}</button>`
  return `<!doctype html>
<meta charset="utf-8">
<meta name="color-scheme" content="light dark">
<title>${escape(title)}</title>
<style>
  body { margin: 0; padding: 20px; height: 100vh; box-sizing: border-box; display: flex; flex-direction: column; font: 14px/20px system-ui, sans-serif; background: light-dark(#faf9f7, #1f1e1d); color: light-dark(#1f1e1d, #ece9e4) }
  p { margin: 0 0 20px; flex: 1; overflow: auto; overflow-wrap: anywhere }
  div { display: flex; justify-content: flex-end; gap: 8px }
  button { font: inherit; padding: 5px 14px; border-radius: 4px; border: 1px solid light-dark(#8c867c, #7d786f); background: none; color: inherit }
  [autofocus] { border-color: transparent; background: light-dark(#2a5ca8, #8ab0ea); color: light-dark(#ffffff, #14202f) }
  :focus-visible { outline: 2px solid light-dark(#2a5ca8, #8ab0ea); outline-offset: 2px }
</style>
<p>${escape(message)}</p>
<div>${refuse === undefined ? '' : button('refuse', refuse)}${button('accept', accept)}</div>
<script>
  onclick = ({ target }) => { if (target.value) answer(target.value) }
  onkeydown = ({ key }) => { if (key === 'Escape') answer('refuse') }
</script>`
}

function escape(text: string): string {
  // The ampersand goes first. Otherwise the one in each new &lt; would be escaped again, and the
  // person would read &lt; instead of the character.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}
