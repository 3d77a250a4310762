import { expect, onTestFinished, test, vi } from 'vitest'
import { BrowserController, type ControllerNeeds } from './browserController.ts'
import { BrowserManager } from './browserManager.ts'
import { PasswordWatch } from './passwordWatch.ts'
import { StandInView } from '../../../test/support/standInView.ts'
import { TabProtection } from './tabProtection.ts'

const url = 'https://example.com/'

function createManager() {
  const views: StandInView[] = []
  const cleared: string[] = []
  const users = new Set<string>()
  /** The partitions of earlier runs. */
  const partitions = new Set([
    'loom-preview-old',
    'persist:loom-preview-old',
    'persist:browser-old',
    'persist:browser-elsewhere',
  ])
  const manager = new BrowserManager({
    views: {
      async open(partition) {
        partitions.add(partition)
        views.push(new StandInView())
        return views.at(-1)!
      },
      clear: async (partition) => void cleared.push(partition),
      list: () => [...partitions],
      watchRequests: async () => {},
    },
    registry: {
      registerBrowser() {},
      cleanupBrowsers: async (sessionId, clear) => clear?.(`persist:browser-${sessionId}`),
      wasDeleted: (sessionId) => sessionId === 'old',
    },
    previews: {
      registerProjectPreview: (_, sessionId) => void users.add(sessionId),
      releaseProjectPreview: (_, sessionId) => void users.delete(sessionId),
      async cleanupProjectPreview(projectId, clear) {
        expect([...users]).toEqual([])
        await clear?.(`persist:loom-preview-${projectId}`)
      },
    },
    broadcast() {},
    sendPicture() {},
    log: { error() {} },
    now: () => 1000,
  })
  return { manager, views, cleared }
}

function createController(view: StandInView, needs: Partial<ControllerNeeds> = {}) {
  const protection = new TabProtection(new PasswordWatch(async () => {}))
  return new BrowserController(
    view,
    { isInView: () => false, onChange() {}, onFileChooser() {}, onCopied() {}, ...needs },
    protection,
  )
}

test('pages that have crashed come back to their agents when the person wants them', async () => {
  const { manager, views } = createManager()
  await Promise.all([manager.navigate('chat', url), manager.navigate('chat__a', url), manager.tabCreate('chat')])
  for (const view of views) {
    view.url = url
    view.play('Target.targetInfoChanged', {})
  }
  const list = () => {
    const { tabs, crashedPages } = manager.listTabs('chat')
    return [tabs.map(({ ownerAgentKey }) => ownerAgentKey), crashedPages]
  }
  await vi.waitUntil(() => manager.listTabs('chat').tabs.every((tab) => tab.url === url))
  views[2]!.close()
  for (const view of views.slice(0, 2)) view.crash()
  expect(list()).toEqual([[], 2])
  expect(() => manager.readPage('chat')).toThrow('has crashed')

  await manager.settleCrash('chat', true)
  expect(list()).toEqual([['main', 'chat__a'], 0])
  for (const view of views.slice(3)) expect(view.list('Page.navigate')).toEqual([{ url }])
})

test('what a page copies is for the clipboard of the person who uses it, not while an agent does', () => {
  const view = new StandInView()
  const onCopied = vi.fn<() => void>()
  const controller = createController(view, { isInView: () => true, onCopied })
  for (const driver of ['person', 'agent'] as const) {
    controller.driver = driver
    view.play('Runtime.bindingCalled', { name: 'tellCopied' })
  }
  expect(onCopied).toHaveBeenCalledTimes(1)
})

test('each agent has its own tab, and the one in view if that is its own', async () => {
  const { manager, views, cleared } = createManager()
  expect(() => manager.readPage('chat')).toThrow('navega primero')
  // Two calls of one answer.
  await Promise.all([manager.navigate('chat', url), manager.navigate('chat', url), manager.navigate('chat__a', url)])
  const tabs = () => manager.listTabs('chat').tabs.map(({ tabId, isVisible }) => (isVisible ? `[${tabId}]` : tabId))
  expect(tabs()).toEqual(['[tab_1_1000]', 'tab_2_1000'])
  expect(() => manager.requireOwner('chat', 'tab_2_1000')).toThrow('another agent')

  manager.setVisibleTab('chat', 'tab_2_1000')
  await manager.navigate('chat', `${url}own`)
  expect(views[0]!.list('Page.navigate')).toContainEqual({ url: `${url}own` })
  const { tabId } = await manager.tabCreate('chat')
  manager.setVisibleTab('chat', tabId)
  await manager.navigate('chat', `${url}new`)
  expect(views[2]!.list('Page.navigate')).toEqual([{ url: `${url}new` }])

  const deletion = manager.destroySession('chat')
  await expect(manager.navigate('chat__b', url)).rejects.toThrow('being deleted')
  await deletion
  expect([tabs(), cleared]).toEqual([[], ['persist:browser-chat']])
})

test('what pages have stored goes with a session that another process has deleted, and with no other', async () => {
  const { manager, cleared } = createManager()
  await manager.clearDeleted(['old'])
  expect(cleared).toEqual([])
  await manager.clearDeleted([])
  expect(cleared).toEqual(['persist:browser-old'])
})

test('a preview goes with its private profile, and the tabs of the person stay', async () => {
  const { manager, views, cleared } = createManager()
  await manager.browse('chat', url)
  await expect(manager.navigatePreview('chat', url)).rejects.toThrow('not configured')
  await manager.configurePreviewProfile('chat', 'shop', 'ephemeral')
  expect(() => manager.readPage('chat')).toThrow('navega primero')
  await manager.navigatePreview('chat', url)
  expect(manager.findVisibleTab('chat')!.controller.view).toBe(views[1])
  await manager.clearLeftPreviews()
  expect(cleared.splice(0)).toEqual(['loom-preview-old'])
  views[1]!.open()
  await manager.openTab('chat')
  await manager.click('chat', 'ref_1').catch(() => {})
  expect(manager.listTabs('chat').tabs).toHaveLength(4)

  await manager.releasePreviewProfile('chat')
  expect(manager.listTabs('chat').tabs.map(({ tabId }) => tabId)).toEqual(['tab_1_1000', 'tab_4_1000'])
  expect(cleared).toEqual([expect.stringMatching(/^loom-preview-chat-/)])
})

test('a page that is still opening when its session or preview ends is closed, and is no tab', async () => {
  const { manager, views } = createManager()
  const late = manager.navigate('chat', url)
  manager.suspendSession('chat')
  await expect(late).rejects.toThrow('closed before')
  await manager.configurePreviewProfile('chat', 'shop', 'ephemeral')
  const latePreview = manager.navigatePreview('chat', url)
  await manager.releasePreviewProfile('chat')
  await expect(latePreview).rejects.toThrow('closed before')
  expect(views.map(({ isClosed }) => isClosed)).toEqual([true, true])
  expect(manager.listTabs('chat').tabs).toEqual([])
})

test('the sessions of a project share the sign-in of its preview until that is revoked', async () => {
  const { manager, views, cleared } = createManager()
  for (const chat of ['a', 'b']) {
    // oxlint-disable-next-line no-await-in-loop -- so that each has its own view
    await manager.configurePreviewProfile(chat, 'shop', 'authenticated-opt-in')
    // oxlint-disable-next-line no-await-in-loop
    await manager.navigatePreview(chat, 'http://localhost:4173/cart')
  }
  const kept = { origin: 'http://localhost:4173', storageTypes: 'service_workers,cache_storage' }
  expect(views.map((view) => view.list('Storage.clearDataForOrigin'))).toEqual([[kept], [kept]])
  await manager.destroySession('a')
  await expect(manager.configurePreviewProfile('a', 'shop', 'ephemeral')).rejects.toThrow('being deleted')
  expect(cleared.splice(0)).toEqual(['persist:browser-a'])
  expect(manager.listTabs('b').tabs).toHaveLength(1)
  await manager.revokePreviewProfile('shop')
  expect(cleared).toEqual(['persist:loom-preview-shop'])
  expect(manager.listTabs('b').tabs).toEqual([])
})

test('a window that the person has opened is in view, and the tab behind it once that closes', async () => {
  const { manager, views } = createManager()
  await manager.browse('chat', url)
  await manager.tabCreate('chat')
  const { tabId } = await manager.tabCreate('chat')
  manager.setVisibleTab('chat', 'tab_2_1000')
  const signIn = views[1]!.open()
  expect(manager.findVisibleTab('chat')!.controller.view).toBe(signIn)
  signIn.close()
  expect(manager.findVisibleTab('chat')!.tabId).toBe('tab_2_1000')

  manager.setVisibleTab('chat', tabId)
  await manager.navigate('chat', url)
  views[2]!.open()
  expect(manager.findVisibleTab('chat')!.tabId).toBe(tabId)
})

test('a page that lies behind one that it has opened comes to the front for its picture', async () => {
  const { manager, views } = createManager()
  await manager.navigate('chat', url)
  views[0]!.open()
  views[0]!.sent.length = 0
  await manager.screenshot('chat').catch(() => {})
  const sent = views[0]!.sent.map(({ method }) => method)
  expect(sent.filter((method) => /Front|capture/.test(method))).toEqual(['Page.bringToFront', 'Page.captureScreenshot'])
})

test('only where the person sees the page does it wait for their answer', async () => {
  const { manager, views } = createManager()
  await manager.navigate('chat', url)
  const [view] = views
  for (const type of ['alert', 'confirm']) view!.play('Page.javascriptDialogOpening', { type, message: 'Sure?' })
  expect(view!.list('Page.handleJavaScriptDialog')).toEqual([{ accept: true }, { accept: false }])
  expect(manager.readConsole('chat').entries).toHaveLength(2)

  manager.attach('chat')
  const reading = manager.readPage('chat')
  view!.play('Page.javascriptDialogOpening', { type: 'confirm', message: 'Sure?' })
  await expect(reading).rejects.toThrow('waits for the person')
  await expect(manager.readPage('chat')).rejects.toThrow('"Sure?"')
  await manager.requireVisibleTab('chat').controller.answerDialog(true)
  expect(await manager.readPage('chat')).toEqual({ yaml: '- role: button [ref_1]', refCount: 1 })
})

test('a step that was stopped, or failed as the page asked something, is not done later, and people may leave without an answer', async () => {
  const { manager, views } = createManager()
  await manager.navigate('chat', url)
  await manager.readPage('chat')
  manager.attach('chat')
  const view = views[0]!
  const ask = () => view.play('Page.javascriptDialogOpening', { type: 'confirm', message: 'Sure?' })
  view.callFunction = () => {
    ask()
    return 'line'
  }
  await expect(manager.type('chat', 'ref_1', 'first')).rejects.toThrow('waits for the person')
  await expect(manager.type('chat', 'ref_1', 'second')).rejects.toThrow('waits for the person')
  await manager.requireVisibleTab('chat').controller.answerDialog(true)
  const stop = new AbortController()
  view.callFunction = () => {
    stop.abort(new Error('Stopped by the user.'))
    return 'line'
  }
  await expect(manager.type('chat', 'ref_1', 'third', stop.signal)).rejects.toThrow('Stopped')
  expect(view.list('Input.insertText')).toEqual([])

  ask()
  await expect(manager.navigate('chat', `${url}agent`)).rejects.toThrow('waits for the person')
  await manager.browse('chat', `${url}person`)
  expect(view.list('Page.navigate')).toEqual([{ url }, { url: `${url}person` }])
})

test('only where the person sees the page are they asked to sign in, and only who has asked gets the password', async () => {
  const { manager, views } = createManager()
  await manager.navigate('chat', url)
  const [view] = views
  const ask = (requestId: string, origin: string) =>
    view!.play('Fetch.authRequired', { requestId, authChallenge: { origin } })
  const listAnswers = () =>
    view!.list('Fetch.continueWithAuth').map((answer) => {
      const { requestId, authChallengeResponse } = answer as { requestId: string; authChallengeResponse: object }
      return `${requestId}: ${Object.values(authChallengeResponse).join(' ')}`
    })
  ask('1', 'https://a.com')
  expect(listAnswers()).toEqual(['1: CancelAuth'])
  expect(manager.readConsole('chat').entries).toEqual([expect.stringContaining('only the person can enter')])

  manager.attach('chat')
  ask('2', 'https://a.com')
  ask('3', 'https://b.com')
  ask('4', 'https://a.com')
  const { controller } = manager.requireVisibleTab('chat')
  controller.signIn('https://a.com', { name: 'anna', password: 'secret' })
  expect(listAnswers().slice(1)).toEqual(['2: ProvideCredentials anna secret', '4: ProvideCredentials anna secret'])
  await expect(manager.readPage('chat')).rejects.toThrow('sign in to https://b.com')
  controller.signIn('https://b.com', undefined)
  expect((await manager.readPage('chat')).refCount).toBe(1)
})

test('an element keeps its reference until the page goes, and no other one ever gets it', async () => {
  const { manager, views } = createManager()
  await manager.navigate('chat', url)
  await manager.readPage('chat')
  expect((await manager.readPage('chat')).yaml).toContain('ref_1')
  views[0]!.play('Page.frameNavigated', { frame: { id: views[0]!.targetId } })
  await expect(manager.click('chat', 'ref_1')).rejects.toThrow('Ref "ref_1" stale')
  expect((await manager.readPage('chat')).yaml).toContain('ref_2')
})

test('a page whose script has no end makes room for the next one, and a tab that answers nothing for another', async () => {
  const { manager, views } = createManager()
  await manager.navigate('chat', url)
  const view = views[0]!
  const send = view.send.bind(view)
  const ignored = ['Runtime.evaluate']
  view.send = (method, ...rest) => (ignored.includes(method) ? new Promise(() => {}) : send(method, ...rest))
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const open = async () => {
    const opening = manager.navigate('chat', url)
    await vi.advanceTimersByTimeAsync(60_000)
    await opening
  }
  await open()
  expect(view.list('Runtime.terminateExecution')).toHaveLength(1)
  expect(views).toHaveLength(1)
  ignored.push('Runtime.terminateExecution')
  await open()
  expect(views[1]!.list('Page.navigate')).toEqual([{ url }])
  expect(manager.listTabs('chat').tabs).toMatchObject([{ tabId: 'tab_2_1000', isVisible: true }])
})

test('whoever is asked about a call learns of its page and element', async () => {
  const { manager } = createManager()
  await manager.navigate('chat__a', url)
  await manager.readPage('chat__a')
  const describe = (toolName: string, input: object, sessionId = 'chat__a') =>
    manager.describePage({ sessionId, toolName, input })
  const page = { title: 'Nueva Pestaña', url: '' }
  expect(describe('browser_click', { ref: 'ref_1' })).toEqual({
    ...page,
    elements: { ref: { role: 'button', name: '' } },
  })
  expect(describe('browser_type', { ref: 'ref_9', text: 'ref_1' })).toEqual({ ...page, elements: {} })
  expect(describe('browser_tabs', { action: 'close', tabId: 'tab_1_1000' }, 'chat')).toEqual({ ...page, elements: {} })
  for (const [toolName, input] of [
    ['browser_tabs', { action: 'create' }],
    ['browser_navigate', { url }],
    ['read_files', { ref: 'ref_1' }],
  ] as const) {
    expect(describe(toolName, input)).toBeUndefined()
  }
  expect(describe('browser_click', { ref: 'ref_1' }, 'chat')).toBeUndefined()
})

test.each([
  [['net::ERR_CONNECTION_RESET', 'net::ERR_INTERNET_DISCONNECTED'], undefined, 3],
  [
    Array.from({ length: 3 }, () => 'net::ERR_NAME_NOT_RESOLVED'),
    'tras 2 reintentos: La página no pudo cargarse: No se pudo resolver la dirección del servidor',
    3,
  ],
  [['net::ERR_CERT_DATE_INVALID'], `Error al navegar a ${url}: La página no pudo cargarse: ERR_CERT_DATE_INVALID`, 1],
])('loads that fail with %j end with %j', async (failures, message, loads) => {
  const view = new StandInView()
  const controller = createController(view)
  view.failures = [...failures]
  const result = await controller.navigate(url, { retryDelaysMs: [0, 0] }).catch((error: Error) => error.message)
  expect(result ?? '').toContain(message ?? '')
  expect(result === undefined).toBe(message === undefined)
  expect(view.list('Page.navigate')).toHaveLength(loads)
})

test('a load that is tried again does not replace what somebody has opened meanwhile', async () => {
  const view = new StandInView()
  const controller = createController(view)
  view.failures = ['net::ERR_CONNECTION_REFUSED']
  const first = controller.navigate(`${url}first`, { retryDelaysMs: [200] })
  await vi.waitUntil(() => view.list('Page.navigate').length === 1, { interval: 5 })
  const second = controller.navigate(`${url}second`)
  await expect(first).rejects.toThrow('led the page elsewhere')
  await second
  expect(view.list('Page.navigate')).toEqual([{ url: `${url}first` }, { url: `${url}second` }])
})

test('a page whose script at once leads elsewhere is ready with the one after it', async () => {
  const view = new StandInView()
  const controller = createController(view)
  view.loaderId = 'door'
  const loading = controller.navigate(url)
  const play = (loaderId: string, name: string) =>
    view.play('Page.lifecycleEvent', { frameId: view.targetId, loaderId, name })
  play('door', 'init')
  play('house', 'init')
  play('house', 'DOMContentLoaded')
  expect(await loading).toBeUndefined()
})

test('what pages request is told without secrets, and without the pictures that they hold', () => {
  const view = new StandInView()
  const controller = createController(view)
  for (const address of ['https://anna:secret@example.com/a@b?token=1#2', 'data:image/png;base64,AAAA']) {
    view.play('Network.requestWillBeSent', { request: { method: 'GET', url: address } })
  }
  expect(controller.readNetwork().entries).toEqual(['GET https://example.com/a@b'])
})

test('an agent is led into no private network, and a person goes where they like', () => {
  const view = new StandInView()
  const controller = createController(view)
  const request = {
    requestId: '1',
    frameId: 'frame',
    resourceType: 'Document',
    request: { url: 'http://169.254.169.254/latest' },
  }
  view.play('Fetch.requestPaused', request)
  controller.driver = 'agent'
  view.play('Fetch.requestPaused', request)
  expect(view.list('Fetch.continueRequest')).toHaveLength(1)
  expect(view.list('Fetch.failRequest')).toHaveLength(1)
})
