import type { LabelValues } from '@loomdesk/engine-shared/browser'
import type { ParseKeys } from 'i18next'
import { i18n } from '../../i18n/index.ts'

/** Names what has begun a turn that no person began. It may be no longer part of the application. */
export function describeOpening(label: string, values?: LabelValues): string {
  return i18n.t(i18n.exists(label) ? (label as ParseKeys) : 'chat.wentOn', { ...values })
}
