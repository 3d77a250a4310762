/*
 * Draws the settings card that checks for a new version and tells the result in a sentence. A
 * press runs `checkForUpdate` through `useAttempt`; its result is published to the shared status,
 * which `describeUpdate` then turns into words. When the call itself fails, the error of the
 * attempt is shown instead of the status.
 */
import type { UpdateStatus } from '@loomdesk/ipc/areas/system'
import type { TFunction } from 'i18next'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { translateMessage } from '../../ipc/index.ts'
import { Button, useAttempt } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'
import { checkForUpdate, useUpdateStatus } from './updateStatus.ts'

export function UpdateSettings() {
  const { t } = useTranslation()
  const status = useUpdateStatus()
  const { isBusy, error, attempt } = useAttempt()
  const [hasAsked, setAsked] = useState(false)
  // `attempt` catches a failure and resolves to false, so `setAsked` runs after a failed check too
  // and its error becomes visible.
  const check = () => attempt(checkForUpdate).then(() => setAsked(true))
  // A failed update is shown unasked: people look here when a restart has brought the old version back.
  const isTold = hasAsked || status.state === 'error'
  return (
    <SectionCard title={t('updates.title')} note={status.current}>
      <SettingRow label={t('updates.check')} hint={status.state === 'unsupported' ? undefined : t('updates.checkHint')}>
        <div className="grid gap-2">
          <Button variant="secondary" disabled={isBusy} onClick={check}>
            {isBusy ? t('updates.checking') : t('updates.checkNow')}
          </Button>
          <output className="text-secondary text-pretty wrap-anywhere text-muted empty:hidden">
            {isTold && !isBusy && (error ?? describeUpdate(status, t))}
          </output>
        </div>
      </SettingRow>
    </SectionCard>
  )
}

/**
 * `satisfies` demands a sentence for each state, while `as const` keeps the exact keys for `t`.
 */
const sentences = {
  unsupported: 'updates.unsupported',
  idle: 'updates.upToDate',
  checking: 'updates.upToDate',
  available: 'updates.isAvailable',
  downloading: 'updates.isDownloading',
  downloaded: 'updates.isDownloaded',
  error: 'updates.noFeed',
} as const satisfies Record<UpdateStatus['state'], string>

function describeUpdate({ state, current, latest, error }: UpdateStatus, t: TFunction): string {
  // A missing or empty reason falls through to the general sentence for errors.
  if (state === 'error' && error) return translateMessage(error)
  // With `latest` null the version is the current one: 0.1.0 gives "Version 0.1.0 is the newest."
  return t(sentences[state], { version: latest ?? current })
}
