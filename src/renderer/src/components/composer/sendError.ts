import type { i18n } from '../../i18n/index.ts'

/** Why a prompt was not sent, for the person. */
export function formatearErrorEnvio(error: unknown, t: typeof i18n.t): string {
  const message = messageOf(error)
  const isDiskFull =
    /enospc|no space left on device|disco lleno|disk full/i.test(message) ||
    (error instanceof Error && 'code' in error && error.code === 'ENOSPC')
  if (isDiskFull) return t('composer.diskFull')
  const cleaned = message.replace(/^Error invoking remote method '[^']*': (Error: )?/, '')
  return t('composer.sendError', { error: cleaned })
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
