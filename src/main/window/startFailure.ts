import type { ShellQuestion } from '@loomdesk/desktop-shell'
import { formatError } from '@loomdesk/engine-shared'

/** Tells the person why the application cannot start. The settings may be the reason, so it follows the system's language. */
export function describeStartFailure(error: unknown): ShellQuestion {
  const { title, accept } = Intl.DateTimeFormat().resolvedOptions().locale.startsWith('es') ? es : en
  return { title, message: formatError(error), accept }
}

const en = { title: 'LoomDesk cannot start', accept: 'Quit' }
const es: typeof en = { title: 'LoomDesk no puede iniciarse', accept: 'Salir' }
