import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { onTestFinished, type TestContext, vi } from 'vitest'
import { projectRoot } from '../../tools/process.ts'
import { OFFLINE } from './offline.ts'
import { createStandInBrowser, StandInPage } from './standInPage.ts'

/** A person's computer: what the application keeps there survives its restarts. It is gone when the test ends. */
export class Computer {
  readonly folder = mkdtempSync(join(tmpdir(), 'loomdesk-test-'))
  readonly dataDir: string
  readonly appDataDir = join(this.folder, 'application')
  /** What shows the application's window, if not the installed browser. */
  browser: string | undefined
  /** What starts the application. */
  command: readonly [string, ...string[]] = [process.execPath, 'dist/main/main.js']
  /** Where the application finds the panel and the notifications of a Linux desktop. It must not meet the person's own. */
  sessionBus = 'disabled:'
  /** What the test has done, and why it failed, for whoever reads its traces. */
  readonly story: string[] = []
  readonly #started: Application[] = []

  /** A test that runs beside others has to hand in its context. Several computers may share their data. */
  constructor(test: Pick<TestContext, 'onTestFinished'> = { onTestFinished }, dataDir?: string) {
    this.dataDir = dataDir ?? join(this.folder, 'data')
    if (!dataDir) {
      mkdirSync(this.dataDir, { mode: 0o700 })
      writeFileSync(join(this.dataDir, 'config.json'), JSON.stringify(OFFLINE))
    }
    test.onTestFinished(async ({ task }) => {
      if (task.result?.state === 'fail') {
        this.story.push(...(task.result.errors ?? []).map(({ message }) => message))
        await this.#keepTraces(task.name)
      }
      await Promise.all(this.#started.map((application) => application.kill()))
      // A browser that is still ending would write its profile anew.
      await vi.waitUntil(() => this.listProcesses().length === 0, { timeout: 60_000, interval: 50 }).catch(() => {})
      rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
    })
  }

  /** From now on the application costs a fraction, and tests can do no more with its page than run functions there. */
  useStandInBrowser(): void {
    this.browser = createStandInBrowser(this.folder)
  }

  /** Starts the application as `npm start` does, without a display, and waits for its page. */
  async start(...launchArguments: string[]): Promise<Application> {
    const application = this.launch(...launchArguments)
    await application.connect()
    return application
  }

  /** Only starts the process. */
  launch(...launchArguments: string[]): Application {
    const application = new Application(this, launchArguments)
    this.#started.push(application)
    return application
  }

  /** Waits until a file of the application data folder holds a text. */
  async hasSaved(name: string, text: string): Promise<void> {
    const file = join(this.appDataDir, name)
    await vi.waitUntil(() => existsSync(file) && readFileSync(file, 'utf8').includes(text), 60_000)
  }

  /** The ids of the processes that were started with a path on this computer, or with the one that is given. */
  listProcesses(path = this.folder): number[] {
    // Windows ends the children of a program with it.
    if (process.platform === 'win32') return []
    const table = execFileSync('ps', ['-A', '-ww', '-o', 'pid=,command='], { encoding: 'utf8', maxBuffer: 1e8 })
    const lines = table.split('\n').filter((line) => line.includes(path))
    return lines.map((line) => Number.parseInt(line, 10))
  }

  readLog(): string {
    const file = join(this.dataDir, 'logs', 'app.log')
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  }

  async #keepTraces(testName: string): Promise<void> {
    const folder = join(projectRoot, '.cache', 'failed-tests', testName.replaceAll(/\W+/g, '-'))
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder, { recursive: true })
    for (const [index, { page, output }] of this.#started.entries()) {
      await page?.screenshot({ path: join(folder, `${index}.png`), timeout: 2_000 }).catch(() => {})
      writeFileSync(join(folder, `${index}.txt`), output)
    }
    writeFileSync(join(folder, 'app.log'), this.readLog())
    writeFileSync(join(folder, 'story.txt'), this.story.join('\n'))
    console.error(`The log, the output and screenshots of the application are in ${folder}`)
  }
}

/** One process of the application, from its launch to its end. */
export class Application {
  readonly process: ChildProcess
  /** The window's page, once `connect` has found it. */
  page: Page | undefined
  output = ''
  /** Where the browser says how to reach it. */
  readonly #debuggingAddress: string
  readonly #hasStandInBrowser: boolean
  #browser: Browser | undefined

  constructor(computer: Computer, launchArguments: readonly string[]) {
    this.#debuggingAddress = join(computer.appDataDir, 'browser', 'DevToolsActivePort')
    this.#hasStandInBrowser = computer.browser !== undefined
    // Blanks the file of the last run but keeps its size: on a full disk, a deleted one could not be written anew.
    if (existsSync(this.#debuggingAddress)) {
      const { size } = statSync(this.#debuggingAddress)
      writeFileSync(this.#debuggingAddress, ' '.repeat(size), { flag: 'r+' })
    }
    const [program, ...programArguments] = computer.command
    this.process = spawn(
      program,
      [...programArguments, '--headless', '--remote-debugging-port=0', ...launchArguments],
      {
        cwd: projectRoot,
        stdio: ['ignore', 'pipe', 'pipe'],
        env: {
          ...process.env,
          HOME: computer.folder,
          LOOMDESK_DATA_DIR: computer.dataDir,
          LOOMDESK_APP_DATA_DIR: computer.appDataDir,
          DBUS_SESSION_BUS_ADDRESS: computer.sessionBus,
          ...(computer.browser !== undefined && { LOOMDESK_BROWSER: computer.browser }),
        },
      },
    )
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => (this.output += text))
    }
  }

  /** Answers the window's page as soon as it shows the application. */
  async connect(): Promise<Page> {
    this.page = await this.findPage(async (page) => /^http:\/\/loomdesk\.localhost\/(#|$)/.test(page.url()))
    return this.page
  }

  /** Waits for a page of any of the application's windows. */
  async findPage(isWanted: (page: Page) => Promise<boolean>): Promise<Page> {
    const deadline = Date.now() + 180_000
    // Not with `vi`, which works in tests only: tools start the application, too.
    for (;;) {
      try {
        for (const page of await this.pages()) if (await isWanted(page)) return page
        throw new Error('The application shows no such page.')
      } catch (error) {
        if (Date.now() > deadline) throw error
      }
      await sleep(50)
    }
  }

  async pages(): Promise<Page[]> {
    // A connection of its own each time: an earlier one takes a page that has crashed for gone.
    await this.#browser?.close()
    const [port, path] = readFileSync(this.#debuggingAddress, 'utf8').trim().split('\n')
    if (!port) throw new Error('The browser does not say yet how to reach it.')
    if (this.#hasStandInBrowser) return [new StandInPage(port) as unknown as Page]
    this.#browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`, { timeout: 20_000 })
    const contexts = this.#browser.contexts()
    // Half a minute, as it would be, is too short for a busy machine.
    for (const context of contexts) context.setDefaultTimeout(240_000)
    return contexts.flatMap((context) => context.pages())
  }

  /** Resolves with the exit code. */
  async ended(): Promise<number | null> {
    if (this.process.exitCode === null && this.process.signalCode === null) await once(this.process, 'exit')
    return this.process.exitCode
  }

  /** Sends a signal to the program that shows the window, and to nothing else. */
  signalBrowser(signal: NodeJS.Signals): void {
    // The lock is a link to the machine's name and the process's id.
    const owner = readlinkSync(join(dirname(this.#debuggingAddress), 'SingletonLock'))
    process.kill(Number(owner.split('-').at(-1)), signal)
  }

  async kill(): Promise<void> {
    this.process.kill('SIGKILL')
    await this.ended()
    await this.#browser?.close().catch(() => {})
  }
}
