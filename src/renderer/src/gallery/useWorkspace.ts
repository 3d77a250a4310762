/*
 * Gives page tests a browser that lasts for a whole test file, and answers of the bridge that are
 * laid out anew before each test. The answers read and replace the `sessions` of the object that
 * `useWorkspace` returns: a test changes a session there before it opens a page, and finds there
 * what the page has renamed. The helpers measure the controls of a page and press keys in order.
 */
import type { EventEnvelope } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { InterfaceBrowser } from '../../../../test/support/interface.ts'
import { localAccount } from '../components/account/account.fixture.ts'
import { sessionOf, snapshotOf } from '../components/sessions/sessions.fixture.ts'

declare global {
  /** On the page. */
  function playEvent(event: EventEnvelope): void
}

interface PretendWorkspace {
  /** Opens the window, or a phone's page. */
  open: InterfaceBrowser['open']
  sessions: SessionSummary[]
}

/** The whole interface for the tests of a file, before each of which it has three sessions and an archived one. */
export function useWorkspace(): PretendWorkspace {
  let browser: InterfaceBrowser
  // Looks `browser` up at each call, since `beforeAll` assigns it only after this object is made.
  // So `open` works in a test, but not while the tests are still being collected.
  const workspace: PretendWorkspace = { open: (...how) => browser.open(...how), sessions: [] }
  beforeAll(async () => {
    browser = await InterfaceBrowser.start()
  })
  afterEach(() => browser.closePages())
  afterAll(() => browser.close())
  beforeEach(() => {
    // Lives on the side of the tests, so a setting outlasts a reload of the page, but not the
    // test.
    const config: Record<string, unknown> = {}
    workspace.sessions = ['Alpha', 'Beta', 'Gamma'].map((title, index) => sessionOf(title, { updatedAt: 9 - index }))
    // Stands last, so that indexes 0 to 2 stay Alpha, Beta and Gamma.
    workspace.sessions.push(sessionOf('Old', { archived: true }))
    bridge.answer({
      'auth:status': { ...localAccount, user },
      'auth:socialProviders': { google: true },
      'config:get': ({ key }: { key: string }) => config[key],
      'config:set': ({ key, value }) => void (config[key] = value),
      'team:activeOrganization': { ok: true, activeOrganizationId: 'o1', organizations: [], permissions: [] },
      'project:list': { ok: true, projects: [] },
      'system:capabilities': {
        selectFolderDialog: false,
        revealPath: true,
        notify: true,
        hostKind: 'desktop',
        embeddedBrowser: false,
        resumableAttachmentUpload: false,
      },
      'session:list': () => workspace.sessions,
      'session:markReviewed': undefined,
      'session:rename': ({ sessionId, title }) => {
        // Puts a new array and a new object in place, so a session taken from the list earlier
        // keeps its old title.
        workspace.sessions = workspace.sessions.map((session) =>
          session.id === sessionId ? { ...session, title } : session,
        )
      },
      'session:snapshot': ({ sessionId }) => snapshotOf(workspace.sessions.find(({ id }) => id === sessionId)!),
      'folder:list': { folders: [{ path: '/work', name: 'work', diskEmpty: false }] },
      'folder:browse': { path: '/home', parent: '/', home: '/home', drives: ['/'], folders: [] },
      'provider:list': [],
      'provider:catalog': [],
      'provider:allModelOptions': [],
      'executionEnvironment:list': [],
    })
  })
  return workspace
}

/** The controls in sight that are lower than a finger needs, and what makes the page scroll sideways. */
export function findTightPlaces(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const controls = [...document.querySelectorAll<HTMLElement>('button, input, select, textarea')]
    const tight = controls.filter((control) => {
      if (!control.checkVisibility()) return false
      // `touch-target` reaches beyond the control's own box.
      const reach = Number.parseFloat(getComputedStyle(control, '::after').height) || 0
      // The `|| 0` above turns `auto` into 0; NaN would make this comparison false and let the
      // control through. A button 30 pixels high passes with an `::after` of 44.
      return Math.max(control.getBoundingClientRect().height, reach) < 44
    })
    const isWide = document.documentElement.scrollWidth > innerWidth
    return [
      ...tight.map((control) => control.ariaLabel ?? control.textContent),
      ...(isWide ? ['scrolls sideways'] : []),
    ]
  })
}

export async function press(page: Page, ...keys: string[]): Promise<void> {
  // Waits for each key to be sent, not for the page to draw what follows from it, so callers wait
  // for that themselves.
  for (const key of keys) await page.keyboard.press(key)
}

const user = {
  id: 'u1',
  name: 'Ada',
  lastName: 'Lovelace',
  country: null,
  email: 'ada@example.com',
  emailVerified: true,
  createdAt: '2026-01-01T00:00:00.000Z',
  lastLoginAt: null,
}
