import { useEffect } from 'react'
import { pushToast } from '../store/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { onEvent } from '../ipc/index.ts'

/** Tells the person of a failure of the application that no action of theirs has reported. */
export function useFailureNotice(): void {
  const { t } = useTranslation()
  useEffect(
    () =>
      onEvent((event) => {
        if (event.kind !== 'application-failure') return
        pushToast({
          title: t('failure.title'),
          description: t('failure.description', event.payload),
          durationMs: 30_000,
        })
      }),
    [t],
  )
}
