import { formatError } from '@loomdesk/engine-shared/browser'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, onEvent, translateMessage } from '../../ipc/index.ts'

export interface RefreshNote {
  text: string
  isError?: boolean
}

export interface RefreshNotes {
  /** By provider: what its last refresh is doing, has brought, or why it failed. */
  notes: Readonly<Record<string, RefreshNote | undefined>>
  runDiscover(id: string): Promise<void>
}

/** Follows how the providers answer, also when the main process asked them by itself. */
export function useRefreshNotes(): RefreshNotes {
  const { t } = useTranslation()
  const [notes, setNotes] = useState<RefreshNotes['notes']>({})
  useEffect(
    () =>
      onEvent(({ kind, payload }) => {
        if (kind !== 'provider-models-updated') return
        const note = payload.ok ? undefined : { text: translateMessage(payload.error), isError: true }
        setNotes((notes) => ({ ...notes, [payload.providerId]: note }))
      }),
    [],
  )
  return {
    notes,
    async runDiscover(id) {
      const setNote = (note: RefreshNote) => setNotes((notes) => ({ ...notes, [id]: note }))
      setNote({ text: t('settings.refreshing') })
      try {
        const { models } = await invoke('provider:refreshModels', { id })
        setNote({ text: t('settings.providerModelsCount', { count: models.length }) })
      } catch (error) {
        setNote({ text: formatError(error), isError: true })
      }
    },
  }
}
