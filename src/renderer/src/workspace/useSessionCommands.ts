import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { createContext, useContext, useMemo } from 'react'
import { tellFailure, type PromptOptions } from '../components/ui/index.ts'
import { i18n, useTranslation } from '../i18n/index.ts'
import { sessionActions } from '../components/sessions/index.ts'
import { describeSessionCommands, type SessionCommandHost } from './commands.ts'

/** Asks the person for a text. The workspace shows the dialog, whatever closes meanwhile. */
export const AskContext = createContext<(options: PromptOptions) => Promise<string | null>>(() => Promise.resolve(null))

/** Deletes a session when the person confirms it, in a dialog of the workspace too. */
export const DeleteContext = createContext<(session: SessionSummary) => void>(() => {})

export async function renameSession(sessionId: string, title: string): Promise<void> {
  await tellFailure(sessionActions.rename(sessionId, title), i18n.t('session.renameFailed'))
}

/** Describes what can be done with a session, wherever it is shown. */
export function useSessionCommands() {
  const { t } = useTranslation()
  const ask = useContext(AskContext)
  const remove = useContext(DeleteContext)
  return useMemo(() => {
    const host: SessionCommandHost = {
      rename: async ({ id, title }) => {
        const name = await ask({
          title: t('command.renameSession'),
          initialValue: title,
          confirmLabel: t('common.save'),
        })
        if (name && name !== title) await renameSession(id, name)
      },
      setArchived: ({ id }, archived) =>
        void tellFailure(
          sessionActions.setArchived(id, archived),
          archived ? t('session.archiveFailed') : t('chat.restoreFailed'),
        ),
      remove,
    }
    return (session: SessionSummary) => describeSessionCommands(host, session, t)
  }, [t, remove, ask])
}
