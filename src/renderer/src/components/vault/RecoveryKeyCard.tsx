import { useTranslation } from '../../i18n/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, takeFocus, useCopying } from '../ui/index.ts'

/** Shows the recovery key of a new vault until the person has kept it. */
export function RecoveryKeyCard({ recoveryKey, onKept }: { recoveryKey: string; onKept(): void }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopying(() => recoveryKey)
  return (
    <SectionCard title={t('vault.recoveryTitle')}>
      <div className="flex flex-col gap-3">
        <p className="text-pretty text-muted">{t('vault.recoveryHint')}</p>
        <p
          ref={takeFocus}
          tabIndex={-1}
          aria-label={t('vault.recoveryKey')}
          className="rounded-control bg-sunken p-3 font-mono text-code outline-none"
        >
          {/* In groups that people can follow with a finger. */}
          {recoveryKey.match(/.{1,8}/g)?.join(' ')}
        </p>
        <div className="flex flex-wrap gap-2">
          <Button onClick={onKept}>{t('vault.recoveryKept')}</Button>
          <Button variant="secondary" onClick={copy}>
            {t(isCopied ? 'common.copied' : 'common.copy')}
          </Button>
        </div>
      </div>
    </SectionCard>
  )
}
