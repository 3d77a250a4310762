/*
 * Joins the chat view to the composer and offers the chat's own actions as menu items. SessionView
 * hands ChatView a function that draws the input box, and ChatView supplies the host props for it.
 */
import { ListChecks } from 'lucide-react'
import { useCallback } from 'react'
import { ChatView, useChatActions, type ComposerHost } from './components/chat/index.ts'
import { InputBox } from './components/composer/index.ts'
import { DropdownMenuItem } from './components/ui/index.ts'
import { useTranslation } from './i18n/index.ts'
import type { SessionViewProps } from './workspace/index.ts'

/** The conversation of a session over its composer. */
export function SessionView({ sessionId, onNewSession, onOpenSettings }: SessionViewProps) {
  // Keeps its identity until a handler changes. The two handlers come after the spread, so they
  // win over host props of the same name.
  const drawComposer = useCallback(
    (host: ComposerHost) => <InputBox {...host} onClear={onNewSession} onOpenSettings={onOpenSettings} />,
    [onNewSession, onOpenSettings],
  )
  return <ChatView sessionId={sessionId} composer={drawComposer} />
}

/** What the conversation on screen can do itself. */
export function ConversationMenuItems() {
  const { t } = useTranslation()
  // An action that is available but not enabled stays in the menu, greyed out.
  const { available, enabled, summaryOpen, run } = useChatActions()
  return available.map((id) => (
    <DropdownMenuItem key={id} icon={ListChecks} disabled={!enabled[id]} onSelect={() => run(id)}>
      {summaryOpen ? t('workspace.hideSummary') : t('workspace.showSummary')}
    </DropdownMenuItem>
  ))
}
