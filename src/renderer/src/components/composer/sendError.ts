import { formatError } from '@loomdesk/engine-shared/browser'
import type { i18n } from '../../i18n/index.ts'

/** Why a prompt was not sent, for the person, who has been told that it was not. */
export function formatSendError(error: unknown, t: typeof i18n.t): string {
  const message = formatError(error)
  const isDiskFull =
    /enospc|no space left on device|disco lleno|disk full/i.test(message) ||
    (error instanceof Error && 'code' in error && error.code === 'ENOSPC')
  return isDiskFull ? t('composer.diskFull') : message
}
