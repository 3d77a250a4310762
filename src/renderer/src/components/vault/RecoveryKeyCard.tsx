/*
 * Displays the recovery key in readable groups, with one button to copy it and one to say that it
 * has been kept. The latter only tells the vault; the card holds no state of its own about it.
 */
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, takeFocus, useCopying } from '../ui/index.ts'
import { changeVault } from './vault.ts'

/** Shows a new recovery key until the person has kept it. */
export function RecoveryKeyCard({ recoveryKey }: { recoveryKey: string }) {
  const { t } = useTranslation()
  // Copies the key as it is, without the blanks that are only for display.
  const { isCopied, copy } = useCopying(() => recoveryKey)
  // The key is cut into groups of 8 characters, the last one taking the rest: 20 characters give
  // 8, 8 and 4. It takes the focus when it appears, and the tab index of -1 makes that possible
  // for a paragraph.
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
          <Button onClick={() => void tellFailure(changeVault(invoke('vault:keepRecoveryKey')), t('vault.failed'))}>
            {t('vault.recoveryKept')}
          </Button>
          <Button variant="secondary" onClick={copy}>
            {t(isCopied ? 'common.copied' : 'common.copy')}
          </Button>
        </div>
      </div>
    </SectionCard>
  )
}
