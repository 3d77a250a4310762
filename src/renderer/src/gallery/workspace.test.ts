import type { EventEnvelope } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBarriers } from '../../../../test/support/barriers.ts'
import { bridge } from '../../../../test/support/bridge.ts'
import { InterfaceBrowser } from '../../../../test/support/interface.ts'
import { localAccount, signedOut } from '../components/account/account.fixture.ts'
import { chatSamples } from '../components/chat/chatSamples.fixture.ts'
import { sessionOf, snapshotOf } from '../components/sessions/sessions.fixture.ts'

/** On the page. */
declare const playEvent: (event: EventEnvelope) => void

let browser: InterfaceBrowser
let config: Record<string, unknown>
let sessions: SessionSummary[]

beforeAll(async () => {
  browser = await InterfaceBrowser.start()
}, 60_000)

afterAll(() => browser.close())

beforeEach(() => {
  config = {}
  sessions = ['Alpha', 'Beta', 'Gamma'].map((title, index) => sessionOf(title, { updatedAt: 9 - index }))
  sessions.push(sessionOf('Old', { archived: true }))
  bridge.answer({
    'auth:status': { ...localAccount, user },
    'auth:socialProviders': { google: true },
    'config:get': ({ key }: { key: string }) => config[key],
    'config:set': ({ key, value }) => void (config[key] = value),
    'team:activeOrganization': { ok: true, activeOrganizationId: 'o1', organizations: [], permissions: [] },
    'system:capabilities': {
      selectFolderDialog: false,
      revealPath: true,
      notify: true,
      hostKind: 'desktop',
      embeddedBrowser: false,
      resumableAttachmentUpload: false,
    },
    'session:list': () => sessions,
    'session:markReviewed': undefined,
    'session:rename': ({ sessionId, title }) => {
      sessions = sessions.map((session) => (session.id === sessionId ? { ...session, title } : session))
    },
    'session:snapshot': ({ sessionId }) => snapshotOf(sessions.find(({ id }) => id === sessionId)!),
    'folder:list': { folders: [{ path: '/work', name: 'work', diskEmpty: false }] },
    'folder:browse': { path: '/home', parent: '/', home: '/home', drives: ['/'], folders: [] },
    'provider:list': [],
    'provider:catalog': [],
    'provider:allModelOptions': [],
    'executionEnvironment:list': [],
  })
})

test('everything is reached by keyboard, and the focus returns to where a layer was opened', async () => {
  const page = await browser.open('desktop')
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  const focused = () =>
    page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent)

  await page.getByRole('button', { name: 'Add a folder' }).focus()
  await press(page, 'Tab', 'ArrowDown', 'Enter')
  await page.getByRole('heading', { name: 'Beta' }).waitFor()
  await press(page, 'F2')
  await page.getByRole('textbox', { name: 'Rename session' }).fill('Second')
  await press(page, 'Enter')
  expect.soft(sessions[1]?.title).toBe('Second')
  await expect.poll(focused).toBe('Beta')

  await press(page, 'Shift+F10', 'Escape')
  await expect.poll(focused).toContain('Menu of')

  bridge.answer({
    'session:archive': ({ sessionId, archived }) => {
      const payload = { ...sessions.find(({ id }) => id === sessionId)!, archived }
      return page.evaluate((event) => playEvent(event), { kind: 'session-state', sessionId, payload } as const)
    },
  })
  await press(page, 'Shift+F10')
  await page.getByRole('menuitem', { name: 'Archive session' }).press('Enter')
  await expect.poll(focused).toBe('Gamma')

  await press(page, 'Control+K')
  await page.getByRole('combobox').fill('gam')
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Gamma' }).waitFor()

  await press(page, 'Control+,')
  await page.getByRole('heading', { name: 'General', exact: true }).waitFor()
  await page.getByRole('button', { name: 'Back to workspace' }).press('Enter')
  await expect.poll(focused).toBe('Message')
})

// The handle between two landmarks belongs to neither.
const betweenLandmarks = { exclude: '[role=separator]' }

test.for(['dark', 'light'])('nobody is kept out by colours, names or structure: %s', async (theme) => {
  const storage = { 'loomdesk.appearance': JSON.stringify({ theme }) }
  const page = await browser.open('desktop', { storage })
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  expect.soft(await findBarriers(page, betweenLandmarks), 'workspace').toEqual([])
  for (const name of ['Search', 'Choose a model', 'Ada Lovelace', 'Add a folder']) {
    await page.getByRole('button', { name }).click()
    await page.locator('[role=dialog], [role=menu]').waitFor()
    expect.soft(await findBarriers(page, '[role=dialog], [role=menu]'), name).toEqual([])
    await page.keyboard.press('Escape')
  }
  await page.getByRole('button', { name: 'New session', exact: true }).click()
  expect.soft(await findBarriers(page, betweenLandmarks), 'new session').toEqual([])

  bridge.answer({ 'auth:status': signedOut })
  await page.reload()
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  expect.soft(await findBarriers(page), 'sign-in').toEqual([])
})

test('on a phone nothing scrolls sideways and a finger hits every control', async () => {
  const page = await browser.open('phone')
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  expect.soft(await findTightPlaces(page), 'conversation').toEqual([])
  await page.getByRole('button', { name: 'Show the sidebar' }).tap()
  expect.soft(await findTightPlaces(page), 'sidebar').toEqual([])
  await page.getByRole('button', { name: 'Ada Lovelace' }).tap()
  await page.getByRole('menuitem', { name: 'Settings' }).tap()
  await page.getByRole('button', { name: 'General' }).tap()
  expect.soft(await findTightPlaces(page), 'settings').toEqual([])
  await page.getByRole('button', { name: 'Back', exact: true }).tap()
  await page.getByRole('button', { name: 'Back to workspace' }).tap()
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
})

test.for(['phone', 'desktop'] as const)(
  'a file is found, changed and saved on a %s, and nobody is kept out',
  async (device) => {
    const texts = new Map([['src/cart.ts', 'export const cart = []\n']])
    bridge.answer({
      'git:changes': [{ path: 'src/cart.ts', kind: 'modified', added: 1, removed: 1 }],
      'fs:follow': undefined,
      'fs:tree': ({ path }) =>
        path
          ? [{ name: 'cart.ts', path: 'src/cart.ts', isFolder: false }]
          : [{ name: 'src', path: 'src', isFolder: true }],
      'fs:read': ({ path }) => ({
        content: texts.get(path)!,
        truncated: false,
        binary: false,
        encoding: { name: 'utf-8', bom: false },
        digest: '1',
      }),
      'fs:write': ({ path, content }) => {
        texts.set(path, content)
        return { digest: '2' }
      },
    })
    const page = await browser.open(device)
    const isPhone = device === 'phone'
    const use = async (name: string) => {
      const button = page.getByRole('button', { name: new RegExp(`^${name}`) })
      await (isPhone ? button.tap() : button.press('Enter'))
    }
    const findHurdles = async () => [
      ...(isPhone ? await findTightPlaces(page) : []),
      ...(await findBarriers(page, isPhone ? '[role=dialog]' : 'aside')),
    ]
    await use('Show the panel')
    const tab = page.getByRole('tab', { name: 'Code' })
    await (isPhone ? tab.tap() : tab.press('Enter'))
    const side = page.getByRole('radio', { name: 'Files' })
    await (isPhone ? side.tap() : side.press('Space'))
    await use('src')
    await page.getByRole('button', { name: 'cart.ts' }).waitFor()
    expect.soft(await findHurdles()).toEqual([])
    await use('cart.ts')
    const editor = page.getByRole('textbox', { name: 'src/cart.ts' })
    await (isPhone ? editor.tap() : editor.focus())
    await page.keyboard.type('// Mine')
    expect.soft(await findHurdles()).toEqual([])
    await use('Save file')
    await expect.poll(() => texts.get('src/cart.ts')).toContain('// Mine')
  },
)

test.for([
  { device: 'phone', width: 390, height: 844 },
  { device: 'desktop', width: 640, height: 480 },
  { device: 'desktop', width: 780, height: 600 },
  // A window of 1280×820 at 200 %.
  { device: 'desktop', width: 640, height: 410 },
] as const)('every answer of every card is in sight at $width×$height', async ({ device, width, height }) => {
  const page = await browser.open(device)
  await page.setViewportSize({ width, height })
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  if (device === 'desktop') await page.getByRole('separator', { name: 'Width of the sidebar' }).press('End')

  const { approvals = [] } = chatSamples['approvals']?.active ?? {}
  const { questions = [] } = chatSamples['questions']?.active ?? {}
  const cards: { id: string; event: EventEnvelope }[] = [
    ...approvals.map((payload) => ({
      id: payload.approvalId,
      event: { kind: 'approval-requested', sessionId: 'Alpha', payload } as const,
    })),
    ...questions.map((payload) => ({
      id: payload.questionId,
      event: { kind: 'question-asked', sessionId: 'Alpha', payload: { ...payload, sessionId: 'Alpha' } } as const,
    })),
  ]
  for (const { id, event } of cards) {
    await page.evaluate((asked) => playEvent(asked), event)
    await expect.poll(() => findHiddenAnswers(page), { message: id }).toEqual([])
    await page.evaluate((payload) => {
      playEvent({ kind: 'approval-resolved', sessionId: 'Alpha', payload: { approvalId: payload } })
      playEvent({ kind: 'question-resolved', sessionId: 'Alpha', payload: { questionId: payload, sessionId: 'Alpha' } })
    }, id)
    await page.getByRole('log').getByRole('region').waitFor({ state: 'detached' })
  }
})

/** The answers of the open card that cannot be pressed where they stand, and what scrolls sideways. */
function findHiddenAnswers(page: Page): Promise<(string | null)[]> {
  return page.evaluate(() => {
    const answers = [...document.querySelectorAll('[role=log] section button:enabled')]
    const hidden = answers.filter((button) => {
      const { left, right, top, bottom } = button.getBoundingClientRect()
      const corners = [document.elementFromPoint(left + 4, top + 4), document.elementFromPoint(right - 4, bottom - 4)]
      return corners.some((element) => !button.contains(element))
    })
    const wide = [document.documentElement, ...document.querySelectorAll('[role=log], [role=log] section')].filter(
      ({ scrollWidth, clientWidth }) => scrollWidth > clientWidth,
    )
    if (answers.length === 0) return ['no card']
    return [...hidden, ...wide].map(({ textContent }) => textContent)
  })
}

test('another language leaves no word of the first, and widths, theme and language are there after a reload', async () => {
  const page = await browser.open('desktop')
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  const english = await readTexts(page)
  const separator = page.getByRole('separator', { name: 'Width of the sidebar' })
  await separator.focus()
  await press(page, 'ArrowRight', 'ArrowRight')
  const width = (await separator.boundingBox())?.x
  const value = await separator.getAttribute('aria-valuenow')
  await page.setViewportSize({ width: 390, height: 820 })
  await separator.waitFor({ state: 'detached' })
  // As a window does that is drawn wider.
  await page.setViewportSize({ width: 700, height: 820 })
  await separator.waitFor()
  await page.setViewportSize({ width: 1280, height: 820 })
  await expect.poll(() => separator.getAttribute('aria-valuenow')).toBe(value)

  for (const command of ['light theme', 'Spanish']) {
    await press(page, 'Control+K')
    await page.getByRole('combobox').fill(command)
    await press(page, 'Enter')
    await page.getByRole('combobox').waitFor({ state: 'hidden' })
  }
  await page.getByRole('button', { name: 'Nueva sesión' }).waitFor()
  const names = ['LoomDesk', 'Alpha', 'Beta', 'Gamma', 'work', 'Ada Lovelace']
  const left = (await readTexts(page)).filter((text) => english.includes(text) && !names.includes(text))
  expect(left).toEqual([])

  await page.reload()
  await page.getByRole('button', { name: 'Nueva sesión' }).waitFor()
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('light')
  expect((await page.getByRole('separator').boundingBox())?.x).toBeCloseTo(width!, 0)
})

test.for(['phone', 'desktop'] as const)('ten changed files are read, commented and committed: %s', async (device) => {
  const page = await browser.open(device)
  const listen = (event: EventEnvelope) => page.evaluate((told) => playEvent(told), event)
  const said: object[] = []
  const committed: string[] = []
  let names = Array.from({ length: 10 }, (_, index) => `src/file${index}.sql`)
  bridge.answer({
    'team:activeOrganization': {
      ok: true,
      activeOrganizationId: 'o1',
      organizations: [],
      permissions: ['project:launch', 'project:approve'],
    },
    'fs:follow': undefined,
    'git:status': () => ({
      branch: 'main',
      ahead: 0,
      behind: 0,
      added: 0,
      removed: 0,
      changedFiles: names.length,
      newFiles: names.length,
      clean: names.length === 0,
    }),
    'git:changedLines': () => {
      const lines = Array.from({ length: 30 }, (_, index) => `+SELECT ${index + 1};\n`).join('')
      return {
        files: names.map((path) => ({ path, kind: 'added', added: 30, removed: 0 })),
        diff: names.map((path) => `diff --git a/${path} b/${path}\n@@ -0,0 +1,30 @@\n${lines}`).join(''),
      }
    },
    'comment:list': [],
    'session:artifactComment': ({ commentId: artifactId, file, line, body: summary, code }) => {
      const comment = { artifactId, file, line, summary, code, status: 'open' }
      said.push({ file, line, summary, code })
      void listen({ kind: 'comments-changed', sessionId: 'Alpha', payload: { comments: [comment] } })
      return { artifactId, findings: [comment] }
    },
    'git:commit': ({ message }) => {
      committed.push(message)
      names = []
      void listen({ kind: 'git-changed', sessionId: 'Alpha', payload: {} })
      return { hash: 'a' }
    },
  })
  await page.reload()
  const lastLine = page.locator('[data-row="+30:src/file9.sql"]')
  const commit = page.getByRole('button', { name: 'Commit', exact: true })

  if (device === 'phone') {
    await page.getByRole('button', { name: '10 changed files' }).tap()
    await page.getByText('file0.sql').waitFor()
    await page
      .locator('[data-testid=virtuoso-scroller]')
      .last()
      .evaluate((list) => list.scrollTo(0, 1e9))
    await lastLine.getByText('30;').tap()
    await page.getByRole('textbox', { name: 'Comment' }).fill('One is enough.')
    await page.getByRole('button', { name: 'Comment', exact: true }).tap()
    await lastLine.getByText('Goes to the agent with your next message').waitFor()
    await commit.tap()
    await page.getByRole('textbox', { name: 'What has changed?' }).fill('Count to 30')
    await commit.last().tap()
  } else {
    await page.getByRole('button', { name: '10 changed files' }).press('Enter')
    await page.getByText('file0.sql').waitFor()
    await commit.focus()
    await press(page, 'Tab', 'End')
    await page.locator('button:focus', { hasText: '30' }).waitFor()
    await press(page, 'Enter')
    await page.getByRole('textbox', { name: 'Comment' }).waitFor()
    await page.keyboard.type('One is enough.')
    await press(page, 'Control+Enter')
    await lastLine.getByText('Goes to the agent with your next message').waitFor()
    await press(page, 'Control+K')
    await page.getByRole('combobox').fill('commit')
    await press(page, 'Enter')
    await page.getByRole('textbox', { name: 'What has changed?' }).waitFor()
    await page.keyboard.type('Count to 30')
    await press(page, 'Control+Enter')
  }
  // The comment still waits, although its line is no longer among the changes.
  await page.getByText('src/file9.sql:30').waitFor()
  expect(said).toEqual([{ file: 'src/file9.sql', line: 30, summary: 'One is enough.', code: 'SELECT 30;' }])
  expect(committed).toEqual(['Count to 30'])
})

/** The controls in sight that are lower than a finger needs, and what makes the page scroll sideways. */
function findTightPlaces(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const controls = [...document.querySelectorAll<HTMLElement>('button, input, select, textarea')]
    const tight = controls.filter((control) => {
      if (!control.checkVisibility()) return false
      // `touch-target` reaches beyond the control's own box.
      const reach = Number.parseFloat(getComputedStyle(control, '::after').height) || 0
      return Math.max(control.getBoundingClientRect().height, reach) < 44
    })
    const isWide = document.documentElement.scrollWidth > innerWidth
    return [
      ...tight.map((control) => control.ariaLabel ?? control.textContent),
      ...(isWide ? ['scrolls sideways'] : []),
    ]
  })
}

/** Every text that the page shows or says. */
async function readTexts(page: Page): Promise<string[]> {
  const texts = await page.evaluate(() => {
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    const texts: (string | null)[] = []
    while (walker.nextNode()) texts.push(walker.currentNode.textContent)
    for (const element of document.querySelectorAll('[aria-label], [placeholder]')) {
      texts.push(element.getAttribute('aria-label'), element.getAttribute('placeholder'))
    }
    return texts
  })
  return texts.filter((text): text is string => /\p{L}/u.test(text ?? ''))
}

async function press(page: Page, ...keys: string[]): Promise<void> {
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
