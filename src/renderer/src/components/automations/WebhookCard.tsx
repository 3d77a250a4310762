/*
 * Turns the webhook of an automation on or off and, while it is on, lets the person make a new
 * secret. Whether it is on comes from the automation prop, whereas a secret just made lives only
 * in this component. Both actions pass the approver along and share one attempt, so either of them
 * disables both controls while it runs, and they use the same error line.
 */
import type { AutomationDetails } from '@loomdesk/ipc/areas/scheduler'
import { Copy } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'
import { Button, Icon, InlineError, Spinner, Switch, useAttempt, useCopying } from '../ui/index.ts'
import { rotateWebhookSecret, update } from './automationChanges.ts'
import { useApprover } from './useApprover.ts'

/** Lets other programs start an automation. */
export function WebhookCard({ automation }: { automation: AutomationDetails }) {
  const { t } = useTranslation()
  const approver = useApprover()
  // The path and secret of the last rotation, undefined until there has been one in this mount.
  // Unmounting loses them, and another rotation replaces them. Switching the webhook off merely
  // hides them, since the state stays.
  const [made, setMade] = useState<{ secret: string; path: string }>()
  // The switch keeps no value of its own: after a successful update it moves only once the parent
  // passes an automation with the new webhookEnabled.
  const { isBusy, error, attempt } = useAttempt()
  // Copies the secret alone, without the path. The empty fallback satisfies the type, as the copy
  // button is rendered only when something has been made.
  const { isCopied, copy } = useCopying(() => made?.secret ?? '')
  return (
    <SectionCard title={t('automations.webhook.title')}>
      <SettingRow label={t('automations.webhook.title')} hint={t('automations.webhook.hint')}>
        <Switch
          aria-label={t('automations.webhook.title')}
          checked={automation.webhookEnabled}
          disabled={isBusy}
          onCheckedChange={(webhookEnabled) => void attempt(() => update(automation, { webhookEnabled }, approver))}
        />
      </SettingRow>
      {automation.webhookEnabled && (
        <div className="flex flex-col gap-2">
          <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
            <Button
              variant="secondary"
              disabled={isBusy}
              onClick={() => void attempt(async () => setMade(await rotateWebhookSecret(automation, approver)))}
            >
              {isBusy && <Spinner />}
              {t('automations.webhook.rotate')}
            </Button>
            <span className="text-muted">{t('automations.webhook.rotateHint')}</span>
          </div>
          {made && (
            <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
              <dt className="text-muted">{t('automations.webhook.path')}</dt>
              <dd className="font-mono text-code wrap-anywhere">{made.path}</dd>
              <dt className="text-muted">{t('automations.webhook.secret')}</dt>
              <dd className="font-mono text-code wrap-anywhere">{made.secret}</dd>
              <dd className="col-start-2 flex flex-wrap items-center gap-x-3">
                <Button size="sm" variant="secondary" onClick={copy}>
                  <Icon icon={Copy} size="sm" />
                  {isCopied ? t('common.copied') : t('automations.webhook.copy')}
                </Button>
                {t('automations.webhook.once')}
              </dd>
            </dl>
          )}
        </div>
      )}
      {error && <InlineError>{error}</InlineError>}
    </SectionCard>
  )
}
