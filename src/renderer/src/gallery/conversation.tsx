// First, since modules look for the main process and for developer tools as soon as they are loaded.
import { bridge } from '../../../../test/support/bridge.ts'
import { drawnRows } from './drawnRows.ts'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { ChatView, type ComposerHost } from '../components/chat/index.ts'
import { AppStoreProvider } from '../components/sessions/index.ts'
import { sessionOf, snapshotOf } from '../components/sessions/sessions.fixture.ts'
import { applyAppearance, Textarea } from '../components/ui/index.ts'
import '../contributions/all.ts'
import { type Workbench, WorkbenchContext } from '../contributions/index.ts'
import type { ConversationPage } from './conversationPage.ts'
import '../styles/index.css'

let sessions = 0
let sessionId: string
const keys: number[] = []
/** The lines above the composer lead elsewhere only when they are pressed. */
const workbench = { now: () => ({ session: null }) } as Workbench

const page: ConversationPage = {
  bridge,

  async open(messages, isRunning, again, approvals = []) {
    // A given name does not use up a number: a first session, `s1` again and then a new one give
    // s1, s1, s2. `store` and `stream` read this variable, so it has to be set before `store` is
    // called below.
    sessionId = again ?? `s${++sessions}`
    // Goes into the snapshot only with `isRunning`. Its answer starts behind the last given
    // message: with 61 messages, at index 61.
    const turn = { startedAt: Date.now(), tokensIn: 0, tokensOut: 0, blocks: [], answerStart: messages.length }
    bridge.answer({
      'team:activeOrganization': { ok: true, activeOrganizationId: 'personal', organizations: [], permissions: [] },
      'session:list': [],
    })
    // The answers have to be ready before the render, since components may ask as soon as they are
    // mounted.
    page.store({ messages }, { approvals, ...(isRunning && { turn }) })
    const start = performance.now()
    // The rows of an earlier session go at once.
    flushSync(() =>
      root.render(
        <AppStoreProvider>
          <WorkbenchContext value={workbench}>
            <div className="flex h-dvh">
              <ChatView sessionId={sessionId} composer={drawComposer} />
            </div>
          </WorkbenchContext>
        </AppStoreProvider>,
      ),
    )
    // Has no time limit, so the messages must lead to at least one row.
    while (!document.querySelector('article')) await nextPicture()
    // The callback runs before its picture is painted, so rows found in it are on screen only by
    // the next one.
    await nextPicture()
    return performance.now() - start
  },

  store(fields, active) {
    // The given fields come last and win over those of the fixture.
    bridge.answer({ 'session:snapshot': { ...snapshotOf(sessionOf(sessionId), active), ...fields } })
  },

  stream(piecesPerSecond) {
    let piece = 0
    // Runs as long as the page does. Each piece goes to the session that is open at that moment.
    setInterval(() => {
      piece += 1
      // 39 words, then a paragraph break as the fortieth piece.
      const text = piece % 40 === 0 ? '\n\n' : `word${piece} `
      const event = { type: 'content_start', contentType: 'text', text } as const
      bridge.play({ kind: 'session-event', sessionId, payload: { type: 'agent_event', payload: { sessionId, event } } })
    }, 1000 / piecesPerSecond)
    // Emptied in place, because the hook that counts the rows writes to this same array.
    drawnRows.length = 0
    addEventListener('keydown', ({ timeStamp }) => {
      // What is done behind the next picture comes after the key is in it.
      requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - timeStamp)))
    })
  },

  report: () => ({
    keys,
    rows: document.querySelectorAll('article').length,
    drawnRows,
    characters: [...document.querySelectorAll('article')].at(-1)?.textContent.length ?? 0,
  }),
}

function nextPicture() {
  return new Promise(requestAnimationFrame)
}

function drawComposer({ sessionId: id }: ComposerHost) {
  return <Textarea key={id} aria-label="Message" />
}

applyAppearance()
Object.assign(globalThis, { conversationPage: page })
/**
 * `open` uses the root only when it is called, by which time this line has run.
 */
const root = createRoot(document.getElementById('root')!)
