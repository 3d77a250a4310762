import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { TarvoCore } from '@loomdesk/engine-core/host'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { chromium, type Page } from 'playwright-core'
import { newRecord } from '../src/main/sessions/newRecord.fixture.ts'
import { OFFLINE } from '../test/support/offline.ts'
import { projectRoot } from '../tools/process.ts'
import { openWithoutWindow } from './services.ts'

const PLANS_IN_PROJECT = 3
const TASKS_IN_PLAN = 12

/** The computer of somebody who has used the application for months. */
export class Desktop {
  /** In which all sessions work. */
  readonly folder = mkdtempSync(join(tmpdir(), 'bench-desktop-'))
  readonly #dataDir = join(this.folder, 'data')
  readonly #appDataDir = join(this.folder, 'application')
  readonly #started: ChildProcess[] = []
  /** Where the application finds a panel. In that of the person it would stay when its window closes. */
  sessionBus = 'disabled:'
  /** For a browser beside the application. */
  readonly bareProfile = join(this.folder, 'bare')

  /** The latest sessions have the same messages, and all use the first provider. */
  async furnish(needs: {
    sessions: number
    projects?: number
    providers: number
    modelServer: string
    messages: ProviderMessage[]
  }) {
    for (const folder of [this.#dataDir, this.#appDataDir]) mkdirSync(folder, { mode: 0o700 })
    const providers = Array.from({ length: needs.providers }, (_, index) => ({
      id: `provider-${index}`,
      type: 'openai-compatible',
      name: `Provider ${index}`,
      baseUrl: needs.modelServer,
      models: ['pretend-large', 'pretend-small'],
    }))
    writeFileSync(join(this.#dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, language: 'en', providers }))
    const sessions = Array.from({ length: needs.sessions }, (_, index) =>
      newRecord(`session-${index}`, {
        title: `Session ${index}`,
        titleIsDefault: false,
        projectPath: this.folder,
        workspaceRoot: this.folder,
        workspaceRoots: [{ rootId: 'root', path: this.folder, owner: `session-${index}` }],
        providerId: 'provider-0',
        modelId: 'pretend-large',
        updatedAt: Date.now() - index * 60_000,
      }),
    )
    writeFileSync(join(this.#dataDir, 'sessions.json'), JSON.stringify({ version: 1, revision: 1, sessions }))
    const core = await TarvoCore.create({ dataDir: this.#dataDir })
    for (const { id } of sessions.slice(0, 20)) await core.replaceMessages(id, needs.messages)
    await core.dispose()
    await this.#createProjects(needs.projects ?? 0)
  }

  async #createProjects(count: number) {
    if (count === 0) return
    const { invoke, close } = await openWithoutWindow({
      dataDir: this.#dataDir,
      homeDir: join(this.folder, '.tarvo'),
    })
    const organization = await invoke('team:activeOrganization')
    if (!organization.ok) throw new Error(organization.error)
    const organizationId = organization.activeOrganizationId
    for (let project = 0; project < count; project++) {
      const repoPath = this.folder
      const created = await invoke('project:create', {
        organizationId,
        title: `Project ${project}`,
        idea: '',
        repoPath,
      })
      if (!created.ok) throw new Error(created.error)
      const projectId = created.project.id
      for (let plan = 0; plan < PLANS_IN_PROJECT; plan++) {
        const ofPlan = { projectId, sessionId: randomUUID() }
        await invoke('session:projectCreate', { ...ofPlan, title: `Plan ${plan}` })
        const ops = Array.from({ length: TASKS_IN_PLAN }, (_, task) => ({
          op: 'add' as const,
          id: `task-${task}`,
          title: `Part ${task}`,
          type: 'task' as const,
          status: 'pending' as const,
        }))
        await invoke('session:planUserEdit', { ...ofPlan, ops })
      }
    }
    await close()
  }

  /** Types `npm start`, and answers the window's page as soon as the browser has it. */
  async start(): Promise<RunningDesktop> {
    const startedAt = Date.now()
    const child = spawn('npm', ['start', '--silent', '--', '--headless', '--remote-debugging-port=0'], {
      cwd: projectRoot,
      stdio: ['ignore', 'ignore', 'inherit'],
      shell: process.platform === 'win32',
      env: {
        ...process.env,
        HOME: this.folder,
        LOOMDESK_DATA_DIR: this.#dataDir,
        LOOMDESK_APP_DATA_DIR: this.#appDataDir,
        DBUS_SESSION_BUS_ADDRESS: this.sessionBus,
        npm_config_update_notifier: 'false',
      },
    })
    this.#started.push(child)
    const running: RunningDesktop = {
      startedAt,
      processId: child.pid!,
      ...(await this.findWindow(startedAt)),
      async close() {
        const ended = once(child, 'exit')
        // As people do. The application ends with its window.
        await running.page.close()
        await ended
        await running.page.context().browser()?.close()
      },
    }
    return running
  }

  /** Answers the page of the window that has opened since then. */
  async findWindow(since: number): Promise<Pick<RunningDesktop, 'devToolsUrl' | 'page'>> {
    const devToolsUrl = await this.#findDevTools(since)
    const [context] = (await chromium.connectOverCDP(devToolsUrl)).contexts()
    return { devToolsUrl, page: context!.pages()[0] ?? (await context!.waitForEvent('page')) }
  }

  /** Also ends what a failure has left running. */
  async remove(): Promise<void> {
    const left = this.#started.filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null)
    await Promise.all(left.map((child) => (child.kill(), once(child, 'exit'))))
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  async #findDevTools(startedAt: number): Promise<string> {
    const file = join(this.#appDataDir, 'browser', 'DevToolsActivePort')
    for (;;) {
      // The file of the last start may still be there.
      if ((statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) > startedAt) {
        const [port, path] = readFileSync(file, 'utf8').split('\n')
        if (path) return `ws://127.0.0.1:${port}${path}`
      }
      await sleep(10)
    }
  }
}

export interface RunningDesktop {
  startedAt: number
  page: Page
  devToolsUrl: string
  processId: number
  close(): Promise<void>
}
