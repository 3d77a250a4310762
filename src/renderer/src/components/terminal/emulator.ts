import { formatError } from '@loomdesk/engine-shared/browser'
import type { EventEnvelope } from '@loomdesk/ipc'
import { FitAddon } from '@xterm/addon-fit'
import { type ITheme, Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { newId, tellFailure } from '../../store/index.ts'

export interface EmulatorNeeds {
  /** The pseudo-terminal that it shows, if there is one already. */
  ptyId?: string
  /** Starts a program in a pseudo-terminal of that size. */
  spawn(cols: number, rows: number): Promise<{ ptyId: string }>
  /** Gets each piece of what the program writes. */
  onOutput?(data: string): void
  /** Another program runs in the foreground. */
  onProgram?(program: string): void
  /** Without a code, the program has not even started. */
  onExit?(exitCode?: number): void
}

const font = "12.5px 'IBM Plex Mono'"

/**
 * A terminal's screen and keyboard. It starts its program when it is first shown, and goes on while it is nowhere on the
 * page, until somebody disposes of it.
 */
export class Emulator {
  readonly id = newId()
  readonly #needs: EmulatorNeeds
  readonly #terminal = new Terminal({
    fontFamily: "'IBM Plex Mono', monospace",
    fontSize: 12.5,
    lineHeight: 1.2,
    scrollback: 10_000,
    // Programs choose their colours for dark screens.
    minimumContrastRatio: 4.5,
  })
  readonly #fit = new FitAddon()
  readonly #element = document.createElement('div')
  readonly #resizing = new ResizeObserver(() => this.#fitScreen())
  readonly #stopFollowing: () => void
  #started: Promise<string | undefined> | undefined
  #ptyId: string | undefined
  /** Somebody wants to type, and the screen is not there yet. */
  #awaitsFocus = false

  constructor(needs: EmulatorNeeds) {
    this.#needs = needs
    this.#ptyId = needs.ptyId
    if (needs.ptyId !== undefined) this.#started = Promise.resolve(needs.ptyId)
    this.#element.className = 'h-full'
    // The browser's menu copies and pastes here, although the click meets no field.
    this.#element.addEventListener('contextmenu', (event) => event.stopPropagation())
    this.#terminal.loadAddon(this.#fit)
    this.#terminal.attachCustomKeyEventHandler((event) => !this.#copy(event))
    this.#terminal.onData((data) => void this.#tell((ptyId) => invoke('pty:write', { ptyId, data })))
    this.#terminal.onResize(({ cols, rows }) => void this.#tell((ptyId) => invoke('pty:resize', { ptyId, cols, rows })))
    this.#stopFollowing = onEvent((event) => this.#receive(event))
  }

  /** Answers a function that takes it from the page again. */
  show(place: HTMLElement): () => void {
    place.append(this.#element)
    this.#resizing.observe(this.#element)
    void this.#start()
    return () => {
      this.#resizing.disconnect()
      this.#element.remove()
    }
  }

  /** Puts the cursor into it, as soon as it is shown. */
  focus(): void {
    this.#awaitsFocus = !this.#terminal.element?.isConnected
    this.#terminal.focus()
  }

  setTheme(theme: ITheme): void {
    this.#terminal.options.theme = theme
  }

  /** Ends its program, too. Resolves when nothing of that runs any more. */
  async dispose(): Promise<void> {
    this.#stopFollowing()
    this.#resizing.disconnect()
    this.#element.remove()
    this.#terminal.dispose()
    await this.#tell((ptyId) => invoke('pty:kill', { ptyId }))
  }

  async #start(): Promise<void> {
    // The terminal measures the font only once, so it has to be loaded.
    await document.fonts.load(font)
    if (!this.#element.isConnected) return
    if (!this.#terminal.element) {
      this.#terminal.open(this.#element)
      this.#fitScreen()
      this.#started = this.#spawn()
    }
    this.#terminal.textarea?.setAttribute('aria-label', i18n.t('terminal.keyboard'))
    if (this.#awaitsFocus) this.focus()
  }

  async #spawn(): Promise<string | undefined> {
    const { cols, rows } = this.#terminal
    try {
      const ptyId = this.#needs.ptyId ?? (await this.#needs.spawn(cols, rows)).ptyId
      if (ptyId === this.#ptyId) await invoke('pty:resize', { ptyId, cols, rows })
      this.#ptyId = ptyId
      void invoke('pty:ack', { ptyId })
      return ptyId
    } catch (error) {
      this.#terminal.write(formatError(error))
      this.#needs.onExit?.()
      return undefined
    }
  }

  /** What is typed early waits for the program. */
  async #tell(send: (ptyId: string) => Promise<void>): Promise<void> {
    const ptyId = await this.#started
    if (ptyId !== undefined) await send(ptyId)
  }

  #receive({ kind, payload }: EventEnvelope): void {
    const { onOutput, onProgram, onExit } = this.#needs
    if (kind === 'pty-data' && payload.ptyId === this.#ptyId) {
      const { ptyId, data } = payload
      onOutput?.(data)
      this.#terminal.write(data, () => void invoke('pty:ack', { ptyId }))
    } else if (kind === 'pty-program' && payload.ptyId === this.#ptyId) {
      onProgram?.(payload.program)
    } else if (kind === 'pty-exit' && payload.ptyId === this.#ptyId) {
      onExit?.(payload.exitCode)
    }
  }

  #fitScreen(): void {
    // A panel that closes is without size for a moment.
    if (this.#element.offsetWidth > 0 && this.#element.offsetHeight > 0) this.#fit.fit()
  }

  /** Left alone, Ctrl+Shift+C opens the browser's developer tools. Answers whether the key was meant for this. */
  #copy(event: KeyboardEvent): boolean {
    if (!event.ctrlKey || !event.shiftKey || event.code !== 'KeyC') return false
    event.preventDefault()
    if (event.type === 'keydown' && this.#terminal.hasSelection()) {
      void tellFailure(navigator.clipboard.writeText(this.#terminal.getSelection()), i18n.t('common.copyFailed'))
    }
    return true
  }
}
