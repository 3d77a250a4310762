/*
 * Tests when the application may stay without its window, which events become notices, the menu in
 * the panel, the loss of the icon, session links and the start at login. Most tests use
 * openPresence, which runs a DesktopPresence over a fake desktop: a test changes its fields to
 * play the system and reads them to see the effects. Events go in through broadcast and clicks
 * through listItems. Time stands still until a test sets desktop.time.
 */
import type { Tray, TrayOptions } from '@loomdesk/desktop-shell'
import type { EventEnvelope } from '@loomdesk/ipc'
import { backgroundPrefs, trayNoticeSeen } from '@loomdesk/ipc/areas/background'
import { language } from '@loomdesk/ipc/areas/system'
import { expect, test, vi } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { DesktopPresence, openBackground } from './index.ts'
import { previewSessionDeepLink, sessionDeepLinkFromArgv } from './sessionLinks.ts'

/** An application whose window is closed, on a desktop with a panel. */
async function openPresence(keepRunningOnClose = true, early: readonly EventEnvelope[] = []) {
  // tellThatItRuns prints a line, which this keeps out of the test output.
  vi.spyOn(console, 'log').mockReturnValue()
  const base = openTestBase()
  // The language has to be fixed, as any value but 'en' gives the Spanish texts and the tests
  // compare English ones.
  await base.config.set(language, 'en')
  await base.config.set(backgroundPrefs, { keepRunningOnClose, openAtLogin: false })
  const desktop = {
    hasPanel: true,
    hasScreen: true,
    isWindowOpen: false,
    /** Each icon in the panel has the number of its request. */
    icons: new Set<number>(),
    notices: [] as string[],
    time: 0,
    sent: [] as unknown[],
    /** Whether each automation is on. */
    automations: [] as boolean[],
  }
  let options: TrayOptions | undefined
  let requests = 0
  const tray: Omit<Tray, 'close'> = {
    isVisible: async () => desktop.hasPanel,
    setMenu(menu) {
      // Only the menu is replaced; onLost stays, which lose() calls later. The options are set by
      // then, as a tray comes only from openTray.
      options = { ...options!, menu }
    },
    // The body is kept only for failed automations, where it holds the name that the tests
    // compare.
    notify: async ({ title, body }) =>
      void desktop.notices.push(title === 'Automation failed' ? `${title}: ${body}` : title),
  }
  const quit = vi.fn<() => void>()
  const presence = new DesktopPresence({
    ...base,
    shell: {
      hasScreen: async () => desktop.hasScreen,
      async openTray(given) {
        options = given
        // Numbers are never used again, so the set shows which request the remaining icon came
        // from.
        const number = ++requests
        desktop.icons.add(number)
        return { ...tray, close: () => void desktop.icons.delete(number) }
      },
    },
    window: {
      isOpen: () => desktop.isWindowOpen,
      async show() {
        if (!desktop.hasScreen) throw new Error('There is no display.')
        desktop.isWindowOpen = true
      },
      send: (event) => void desktop.sent.push(event),
      confirmQuit: async () => true,
    },
    icon: '/icon.png',
    sessionExists: (id) => id === 'one',
    isUnattended: (id) => id === 'run',
    findAutomationName: (id) => (id === 'gone' ? undefined : `Name of ${id}`),
    now: () => desktop.time,
    automations: {
      readStatus() {
        const { automations } = desktop
        return { total: automations.length, paused: automations.filter((isOn) => !isOn).length }
      },
      setAllEnabled(isOn) {
        // A list of four or more is the way for a test to make the switch fail.
        if (desktop.automations.length > 3) throw new Error('The disk is full.')
        desktop.automations = desktop.automations.map(() => isOn)
      },
    },
    quit,
  })
  // These events come before there is an icon, so their notices must wait until start() has opened
  // one.
  for (const event of early) base.broadcast(event)
  await presence.start()
  // Without the separators, the items are 0 for show, 1 for pause or resume and 2 for quit. The
  // options are read at each call, so the newest menu counts.
  const listItems = () => options!.menu.flatMap((item) => (item === 'separator' ? [] : item))
  return { ...base, desktop, presence, quit, listItems, lose: () => options!.onLost() }
}

test('the application stays only where an icon leads back to it, and the person wants that', async () => {
  const { presence, desktop, config } = await openPresence()
  expect(await presence.mayStay()).toBe(true)
  await presence.tellThatItRuns()
  await presence.tellThatItRuns()
  expect(desktop.notices).toEqual(['LoomDesk is still running'])
  expect(config.get(trayNoticeSeen)).toBe(true)
  desktop.hasPanel = false
  expect(await presence.mayStay()).toBe(false)
  // The panel is there this time, but the preference alone is enough to refuse.
  expect(await (await openPresence(false)).presence.mayStay()).toBe(false)
})

const change = (previous: string, state: string) => ({
  kind: 'session-state',
  sessionId: 'one',
  payload: { previous, state },
})

test('without a window, each approval, question and end of a turn is told once', async () => {
  const { broadcast, desktop, config, listItems } = await openPresence()
  const approval = { kind: 'approval-requested', sessionId: 'one', payload: { approvalId: 'a' } }
  // Six events give four notices: the second approval repeats the id 'a', and the change from idle
  // to idle did not start from 'running'.
  const events = [
    approval,
    approval,
    { kind: 'question-asked', sessionId: 'one', payload: { questionId: 'q' } },
    change('running', 'idle'),
    change('idle', 'idle'),
    change('running', 'error'),
  ]
  for (const event of events) broadcast(event as never)
  expect(desktop.notices).toEqual(['Approval required', 'Session still waiting', 'Session completed', 'Session failed'])
  await config.set(language, 'es')
  // The new language reaches the menu without a restart, since a change of that key sets the menu
  // again.
  expect(listItems().map(({ label }) => label)).toContain('Mostrar LoomDesk')

  // With the window open, ends of turns are no longer told, so the count stays at four.
  desktop.isWindowOpen = true
  broadcast(change('running', 'idle') as never)
  expect(desktop.notices).toHaveLength(4)
})

const endOf = (status: 'failed' | 'run', scheduleId: string): EventEnvelope => ({
  kind: 'scheduler-notification',
  payload: { status, scheduleId, runId: 'r', sessionId: 'run' },
})

test('of automations, a person hears when one fails, and not again for a quarter of an hour', async () => {
  // The start finds a run that has died with the last process.
  const { broadcast, desktop } = await openPresence(true, [endOf('failed', 'nightly')])
  // The splice empties the list as it reads it, so the checks below start from nothing.
  expect(desktop.notices.splice(0)).toEqual(['Automation failed: Name of nightly'])
  const end = (...run: Parameters<typeof endOf>) => broadcast(endOf(...run))
  // The session 'run' is unattended, so its own error gives no notice; only the scheduler's event
  // may do that.
  broadcast({ ...change('running', 'error'), sessionId: 'run' } as never)
  end('run', 'daily')
  expect(desktop.notices).toEqual([])
  end('failed', 'daily')
  // Failed automations are told even while the window is open. 'gone' has no name any more, so its
  // id is shown instead.
  desktop.isWindowOpen = true
  end('failed', 'gone')
  // 'daily' was told at 0. After 14 minutes it is still inside the window of 15 and stays silent;
  // at exactly 15 the comparison is no longer "less than", so it is told again.
  desktop.time = 14 * 60_000
  end('failed', 'daily')
  expect(desktop.notices).toEqual(['Automation failed: Name of daily', 'Automation failed: gone'])
  desktop.time = 15 * 60_000
  end('failed', 'daily')
  expect(desktop.notices).toHaveLength(3)
})

test('all automations are paused and resumed from the panel, as long as there are some', async () => {
  const { broadcast, desktop, listItems } = await openPresence()
  const item = () => listItems()[1]!
  // With a total of 0 the item has no click handler, though it keeps its label.
  expect(item()).toEqual({ label: 'Pause all automations', onClick: undefined })
  const change = (automations: boolean[]) => {
    desktop.automations = automations
    // Any scheduler event makes the menu count the automations anew; this one is no failure, so it
    // adds no notice.
    const payload = { status: 'accepted', operation: 'create', scheduleId: 'a' } as const
    broadcast({ kind: 'scheduler-notification', payload })
  }
  // Two of three are paused, which is not all, so the item still offers to pause.
  change([true, false, false])
  expect(item().label).toBe('Pause all automations')
  item().onClick!()
  expect(desktop.automations).toEqual([false, false, false])
  expect(item().label).toBe('Resume all automations')
  item().onClick!()
  expect(desktop.automations).toEqual([true, true, true])

  change([true, true, true, true])
  item().onClick!()
  expect(desktop.notices).toEqual(['Not all automations could be paused'])
})

test('when the icon is lost, the window comes back; where there is no screen any more, the application ends', async () => {
  const restarted = await openPresence()
  restarted.lose()
  // lose() returns before the window has been shown, so the result has to be polled for.
  await expect.poll(() => restarted.desktop.isWindowOpen).toBe(true)
  expect(restarted.quit).not.toHaveBeenCalled()

  const loggedOut = await openPresence()
  loggedOut.desktop.hasScreen = false
  loggedOut.lose()
  await expect.poll(() => loggedOut.quit).toHaveBeenCalledOnce()

  const loggedInAgain = await openPresence()
  loggedInAgain.desktop.hasPanel = false
  // The hidden icon has to be replaced, and both launches share one start. Icon 1 is closed and
  // only number 2 is requested; two separate starts would ask for a third.
  await Promise.all([loggedInAgain.presence.receiveLaunch([]), loggedInAgain.presence.receiveLaunch([])])
  await loggedInAgain.presence.start()
  expect(loggedInAgain.desktop).toMatchObject({ isWindowOpen: true, icons: new Set([2]) })

  const next = await openPresence()
  next.desktop.hasScreen = false
  await expect(next.presence.receiveLaunch([])).rejects.toThrow('There is no display.')
  expect(next.quit).toHaveBeenCalledOnce()
})

const follow = (link: string) => previewSessionDeepLink(link, (id) => id === 'one')

test('a link leads to a session, or to one of its messages', () => {
  expect(follow('loomdesk://session/one')).toEqual({ sessionId: 'one' })
  // The slash at the end is cut off, the unknown 'revision' is ignored and '%20' is decoded to a
  // space.
  expect(follow('loomdesk://session/one/?revision=3&message=m%201')).toEqual({ sessionId: 'one', messageId: 'm 1' })
})

// The lone '%' fails in decodeURIComponent, before the session is looked up.
test.each([
  ['loomdesk://session/two', 'does not exist'],
  ['loomdesk://session/%', 'URI malformed'],
  ['loomdesk://open/one', 'leads to no session'],
])('the link %s is refused', (link, reason) => {
  expect(() => follow(link)).toThrow(reason)
})

test('one link is picked out of the arguments, and of two none', () => {
  // The scheme is compared by exact case, so the link in capitals counts as no link.
  expect(sessionDeepLinkFromArgv(['--headless', 'LOOMDESK://session/one'])).toBeNull()
  const link = 'loomdesk://session/one'
  expect(sessionDeepLinkFromArgv(['--headless', link])).toBe(link)
  expect(() => sessionDeepLinkFromArgv([link, link])).toThrow('Multiple LoomDesk deep links are not accepted.')
})

test('the start at login is what the system says, and what the person chooses here', async () => {
  const { config } = openTestBase()
  // Stands for the system's login item: undefined means that nothing starts at login.
  let command: readonly string[] | undefined
  const { channels } = openBackground({
    config,
    desktop: {
      loginItem: { isOn: async () => command !== undefined, set: async (next) => void (command = next) },
      startCommand: ['node', 'main.js'],
      takeSessionLink: () => undefined,
      requestQuit: async () => {},
    },
  })
  const invoke = connectWindow(channels)
  expect(await invoke('system:backgroundPrefs')).toEqual({ keepRunningOnClose: true, openAtLogin: false })
  const chosen = { keepRunningOnClose: false, openAtLogin: true }
  expect(await invoke('system:setBackgroundPrefs', chosen)).toEqual(chosen)
  expect(command).toEqual(['node', 'main.js'])

  // In the system's settings.
  command = undefined
  // The stored preference still says true, but the system's answer wins and is written back, which
  // the next check reads from the config.
  expect(await invoke('system:backgroundPrefs')).toEqual({ keepRunningOnClose: false, openAtLogin: false })
  expect(config.get(backgroundPrefs).openAtLogin).toBe(false)
})
