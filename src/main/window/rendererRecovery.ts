import type { ShellWindow } from '@loomdesk/desktop-shell'

export interface RendererRecoveryOptions {
  reload(): Promise<void>
  /** Asks whether to reload after a crash that did not stay the only one. */
  confirmReload(): Promise<boolean>
  /** Asks whether to reload a page that hangs. Without it, hangs are ignored. */
  confirmHungReload?(): Promise<boolean>
  isQuitting(): boolean
  /** Records a crash's details or a failure. */
  report(value: unknown): void
  now?(): number
}

const automaticReloadIntervalMs = 60_000

/**
 * Brings the page of a window back when it crashes or hangs. The first crash within a minute reloads at once; a page
 * that keeps crashing asks first, so that it cannot reload for ever.
 */
export function installRendererRecovery(
  window: Pick<ShellWindow, 'isDestroyed' | 'on' | 'page'>,
  options: RendererRecoveryOptions,
): void {
  const { now = Date.now, report } = options
  let lastAttemptAt = -Infinity
  let recovering = false
  let askingAboutHang = false
  let closed = false

  const subscriptions = [
    window.page.on('render-process-gone', (details) => {
      if (details.reason === 'clean-exit' || !isAvailable()) return
      report(details)
      recover().catch(report)
    }),
    window.on('unresponsive', () => {
      if (askingAboutHang || recovering || !isAvailable()) return
      offerToEndHang().catch(report)
    }),
  ]
  window.on('closed', () => {
    closed = true
    for (const end of subscriptions) end()
  })

  function isAvailable(): boolean {
    return !closed && !window.isDestroyed() && !window.page.isDestroyed() && !options.isQuitting()
  }

  async function recover(): Promise<void> {
    if (recovering || !isAvailable()) return
    recovering = true
    try {
      let automatic = now() - lastAttemptAt >= automaticReloadIntervalMs
      while (isAvailable()) {
        if (!automatic && !(await options.confirmReload())) return
        if (!isAvailable()) return
        automatic = false
        lastAttemptAt = now()
        try {
          await options.reload()
          return
        } catch (error) {
          report(error)
        }
      }
    } finally {
      recovering = false
    }
  }

  async function offerToEndHang(): Promise<void> {
    if (!options.confirmHungReload) return
    askingAboutHang = true
    try {
      // The crash that this causes starts the recovery.
      if ((await options.confirmHungReload()) && isAvailable()) window.page.forceCrash()
    } finally {
      askingAboutHang = false
    }
  }
}

/** The question that a window asks while its page is dead: in English for the language "en", else in Spanish. */
export function buildRendererRecoveryDialog(state: 'crashed' | 'unresponsive', language: unknown) {
  return dialogs[language === 'en' ? 'en' : 'es'][state]
}

const dialogs = {
  en: {
    crashed: {
      title: 'LoomDesk has stopped working',
      message: 'This window has stopped working. Running sessions continue in the background. Reload the window?',
      accept: 'Reload',
      refuse: 'Not now',
    },
    unresponsive: {
      title: 'LoomDesk is not responding',
      message: 'This window is not responding. Running sessions continue in the background. Reload the window?',
      accept: 'Reload',
      refuse: 'Wait',
    },
  },
  es: {
    crashed: {
      title: 'LoomDesk ha dejado de funcionar',
      message:
        'Esta ventana ha dejado de funcionar. Las sesiones en curso continúan en segundo plano. ¿Recargar la ventana?',
      accept: 'Recargar',
      refuse: 'Ahora no',
    },
    unresponsive: {
      title: 'LoomDesk no responde',
      message: 'Esta ventana no responde. Las sesiones en curso continúan en segundo plano. ¿Recargar la ventana?',
      accept: 'Recargar',
      refuse: 'Esperar',
    },
  },
}
