/*
 * Shows the failed state of a draft's dictation together with the ways out of it: retry, another
 * provider, or dismissal. It draws nothing in any other state. Which buttons appear depends on the
 * failure code and on whether a recording was kept.
 */
import { useContext } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue, useStore } from '../../store/index.ts'
import { Button, InlineError } from '../ui/index.ts'
import { dictationOf, PROVIDER_FAULTS } from './dictation.ts'
import { DictationSettingsDialog } from './DictationSettingsDialog.tsx'

/** Says why nothing was written down. What was said is still there. */
export function DictationFailure({ draftId }: { draftId: string }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  // Read at each render, so after a change of provider the retry sends the kept speech to the new
  // one.
  const [providerId] = useConfigValue('dictation.providerId')
  const dictation = dictationOf(draftId)
  const state = useStore(dictation.state)
  if (state.status !== 'failed') return null
  // `speech` can be absent, as when the microphone was denied. Then there is nothing to retry, and
  // the button says "close" instead of "discard".
  const { code, speech } = state
  return (
    <InlineError
      className="items-center border-b border-border py-2 pr-2 pl-3.5"
      onRetry={speech && providerId ? () => dictation.retry(providerId) : undefined}
      action={
        <>
          {PROVIDER_FAULTS.has(code) && (
            <Button size="sm" variant="secondary" onClick={() => workbench?.openDialog(DictationSettingsDialog, {})}>
              {t('dictation.chooseProvider')}
            </Button>
          )}
          <Button size="sm" variant="ghost" onClick={() => dictation.dismiss()}>
            {t(speech ? 'dictation.discard' : 'common.close')}
          </Button>
        </>
      }
    >
      {t(`dictation.failures.${code}`)}
    </InlineError>
  )
}
