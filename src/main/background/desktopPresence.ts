import type { DesktopShell, ShellNotification, Tray, TrayItem } from '@loomdesk/desktop-shell'
import { formatError } from '@loomdesk/engine-shared'
import type { EventEnvelope } from '@loomdesk/ipc'
import { backgroundPrefs, trayNoticeSeen, type SessionLink } from '@loomdesk/ipc/areas/background'
import { language } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'
import type { MainWindow } from '../window/index.ts'
import { createSchedulerNotifier } from './automationNotices.ts'
import { previewSessionDeepLink, sessionDeepLinkFromArgv } from './sessionLinks.ts'
import { noticeTexts, sessionNoticeOf } from './sessionNotices.ts'
import { trayTexts } from './trayTexts.ts'

interface Needs extends Pick<ServiceBase, 'config' | 'log' | 'now' | 'onEvent'> {
  shell: Pick<DesktopShell, 'hasScreen' | 'openTray'>
  window: Pick<MainWindow, 'isOpen' | 'show' | 'send' | 'confirmQuit'>
  /** The path of the application's icon. Without it there is none in the panel. */
  icon: string | undefined
  sessionExists(sessionId: string): boolean
  /** An automation works there, of which the person hears only when it fails. */
  isUnattended(sessionId: string): boolean
  /** Nothing for an automation that is gone. */
  findAutomationName(scheduleId: string): string | undefined
  automations: {
    readStatus(): { total: number; paused: number }
    /** Pauses or resumes all of them. It throws when it could not be done with some. */
    setAllEnabled(isOn: boolean): void
  }
  quit(): void
}

/** Keeps the application within the person's reach while its window is closed. */
export class DesktopPresence {
  readonly #needs: Needs
  #tray: Tray | undefined
  #starting: Promise<void> | undefined
  #link: SessionLink | undefined
  /** The notices that the person has got since the window has closed. */
  readonly #told = new Set<string>()
  /** What there was to tell before the icon: runs of automations, too, that the end of the last process cut short. */
  #early: ShellNotification[] | undefined = []
  #hasToldThatItRuns = false
  readonly #findFailure: ReturnType<typeof createSchedulerNotifier>

  constructor(needs: Needs) {
    this.#needs = needs
    const { findAutomationName, now } = needs
    this.#findFailure = createSchedulerNotifier({ scheduleName: findAutomationName, now })
    needs.onEvent((event) => this.#receive(event))
    needs.config.onChange((keys) => {
      if (keys.includes(language.key)) this.#tray?.setMenu(this.#menu)
    })
  }

  /** Shows the icon, unless the person sees it already. Without it, the application ends with its window. */
  start(): Promise<void> {
    // Two launches may come at once, such as those of a double click.
    this.#starting ??= this.#showIcon().finally(() => (this.#starting = undefined))
    return this.#starting
  }

  async #showIcon(): Promise<void> {
    const { icon, log, shell } = this.#needs
    if (await this.#tray?.isVisible()) return
    this.dispose()
    try {
      if (icon === undefined) throw new Error('The icon of the application is missing.')
      this.#tray = await shell.openTray({
        title: 'LoomDesk',
        icon,
        menu: this.#menu,
        onClick: () => void this.#show(),
        onLost: () => void this.#comeBack(),
      })
    } catch (error) {
      log.warn({ err: error }, 'no se pudo crear la bandeja del sistema')
    }
    const early = this.#early ?? []
    this.#early = undefined
    for (const notification of early) void this.#notify(notification)
  }

  /** Whether the application goes on when its window closes: only if something leads back to it. */
  async mayStay(): Promise<boolean> {
    const { config, log } = this.#needs
    try {
      return config.get(backgroundPrefs).keepRunningOnClose && (await this.#tray?.isVisible()) === true
    } catch (error) {
      log.warn({ err: error }, 'The background preferences cannot be read')
      return false
    }
  }

  /** The application has gone on without its window. The first time, the person reads how it comes back. */
  async tellThatItRuns(): Promise<void> {
    const { config, log } = this.#needs
    this.#told.clear()
    console.log('LoomDesk works on without its window. Ctrl+C ends it.')
    if (this.#hasToldThatItRuns || config.get(trayNoticeSeen)) return
    this.#hasToldThatItRuns = true
    const { stillRunning: title, stillRunningBody: body } = trayTexts[this.#language]
    if (!(await this.#notify({ title, body }))) return
    await config.set(trayNoticeSeen, true).catch((error: unknown) => {
      log.warn({ err: error }, 'Could not persist the tray notice flag')
    })
  }

  /** The application was started once more. It rejects when there is no window to show, and the application then ends. */
  async receiveLaunch(launchArguments: readonly string[]): Promise<void> {
    this.followLink(launchArguments)
    try {
      await this.#needs.window.show()
    } catch (error) {
      this.#needs.log.error({ err: error }, 'Failed to reopen the main window')
      this.#needs.quit()
      throw error
    }
    // After another login, there is another panel.
    void this.start()
  }

  /** Takes the link among the arguments of a launch. The page gets it as soon as it can show a session. */
  followLink(launchArguments: readonly string[]): void {
    const { log, sessionExists } = this.#needs
    let link: string | null
    try {
      link = sessionDeepLinkFromArgv(launchArguments)
    } catch (error) {
      log.warn({ err: error }, 'Rejected ambiguous session deep-link launch')
      return
    }
    if (link === null) return
    try {
      this.#openSession(previewSessionDeepLink(link, sessionExists))
    } catch (error) {
      log.warn({ err: error }, 'Rejected local session deep link')
    }
  }

  takeSessionLink(): SessionLink | undefined {
    const link = this.#link
    this.#link = undefined
    return link
  }

  async requestQuit(): Promise<void> {
    if (await this.#needs.window.confirmQuit()) this.#needs.quit()
  }

  dispose(): void {
    this.#tray?.close()
    this.#tray = undefined
  }

  get #language(): 'en' | 'es' {
    return this.#needs.config.get(language) === 'en' ? 'en' : 'es'
  }

  get #menu(): readonly TrayItem[] {
    const { show, quit, pauseAll, resumeAll } = trayTexts[this.#language]
    const { total, paused } = this.#readAutomations()
    const arePaused = total > 0 && paused === total
    return [
      { label: show, onClick: () => void this.#show() },
      'separator',
      {
        label: arePaused ? resumeAll : pauseAll,
        onClick: total > 0 ? () => this.#switchAutomations(arePaused) : undefined,
      },
      'separator',
      { label: quit, onClick: () => void this.requestQuit() },
    ]
  }

  /** Counts the automations. There are none to pause while they cannot be read. */
  #readAutomations(): { total: number; paused: number } {
    try {
      return this.#needs.automations.readStatus()
    } catch (error) {
      this.#needs.log.warn({ err: error }, 'The automations cannot be read')
      return { total: 0, paused: 0 }
    }
  }

  #switchAutomations(isOn: boolean): void {
    const { automations, log } = this.#needs
    try {
      automations.setAllEnabled(isOn)
    } catch (error) {
      log.warn({ err: error, isOn }, 'Not all automations could be switched')
      const { notPaused, notResumed } = trayTexts[this.#language]
      void this.#notify({ title: isOn ? notResumed : notPaused, body: formatError(error) })
    }
    this.#tray?.setMenu(this.#menu)
  }

  #openSession(link: SessionLink): void {
    this.#link = link
    this.#needs.window.send({ kind: 'session-deep-link', payload: link } satisfies EventEnvelope)
  }

  #receive(event: EventEnvelope): void {
    const failure = this.#findFailure(event)
    if (failure) {
      const { name: body, sessionId } = failure
      this.#tell({
        title: trayTexts[this.#language].automationFailed,
        body,
        onClick: () => this.#open(sessionId),
      })
    }
    if (event.kind === 'scheduler-notification') this.#tray?.setMenu(this.#menu)
    if (event.kind === 'automation-notice') {
      const { title, body } = event.payload
      this.#tell({ title, body, onClick: () => this.#open(undefined) })
    }
    if (this.#needs.window.isOpen()) return
    const notice = sessionNoticeOf(event)
    if (!notice || this.#needs.isUnattended(notice.sessionId)) return
    const { id, kind, sessionId } = notice
    if (id !== undefined && this.#told.has(id)) return
    if (id !== undefined) this.#told.add(id)
    void this.#notify({ ...noticeTexts[this.#language][kind], onClick: () => this.#open(sessionId) })
  }

  #open(sessionId: string | undefined): void {
    if (sessionId !== undefined) this.#openSession({ sessionId })
    void this.#show()
  }

  #tell(notification: ShellNotification): void {
    if (this.#early) this.#early.push(notification)
    else void this.#notify(notification)
  }

  /** Answers whether the person can read it. */
  async #notify(notification: ShellNotification): Promise<boolean> {
    try {
      await this.#tray?.notify(notification)
      return this.#tray !== undefined
    } catch (error) {
      this.#needs.log.warn({ err: error }, 'A notification could not be shown')
      return false
    }
  }

  /** Shows the window again when the icon is gone, which was the way back to it. */
  async #comeBack(): Promise<void> {
    const { log, quit, shell, window } = this.#needs
    if (window.isOpen()) return
    if (await shell.hasScreen()) {
      await this.#show()
      return
    }
    log.warn({}, 'The person has logged out, so the application ends')
    quit()
  }

  async #show(): Promise<void> {
    const { log, quit, shell, window } = this.#needs
    try {
      await window.show()
    } catch (error) {
      log.error({ err: error }, 'Failed to reopen the main window')
      if (!(await shell.hasScreen())) quit()
    }
  }
}
