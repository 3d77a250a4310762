import { Plus, X } from 'lucide-react'
import { useEffect, type KeyboardEvent } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { shortcutFromKeyboardEvent, useWorkspaceKeybindings } from '../../workspace/index.ts'
import { focusComposer } from '../composer/focusComposer.ts'
import { cn, IconButton, ListRow } from '../ui/index.ts'
import { PtyTerminal } from './PtyTerminal.tsx'
import { focusTerminal, terminalsOf } from './sessionTerminals.ts'
import { chooseTerminal, closeTerminal, openTerminal } from './terminalTabs.ts'

/** The terminals of a session, one at a time. The first opens with it. */
export function TerminalView({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { togglePanel } = useWorkbench()
  const { keybindings } = useWorkspaceKeybindings()
  const { tabs, active } = useStore(terminalsOf(sessionId))

  useEffect(() => {
    if (terminalsOf(sessionId).getState().tabs.length === 0) openTerminal(sessionId)
    else if (wasOpenedByPointer()) focusTerminal(sessionId)
  }, [sessionId])

  const close = (emulator: typeof active & {}) => {
    closeTerminal(sessionId, emulator)
    if (tabs.length > 1) return
    togglePanel()
    focusComposer(sessionId)
  }

  /** Every other key is for the program. */
  const leave = (event: KeyboardEvent) => {
    if (!keybindings.terminal || shortcutFromKeyboardEvent(event.nativeEvent) !== keybindings.terminal) return
    event.preventDefault()
    event.stopPropagation()
    focusComposer(sessionId)
  }

  return (
    <div className="flex h-full flex-col bg-canvas">
      <div className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-1 pointer-coarse:h-12">
        <ul aria-label={t('terminal.list')} className="flex min-w-0 flex-1 gap-1 overflow-x-auto">
          {tabs.map(({ emulator, program = t('workspace.terminal'), hasEnded }) => {
            const isActive = emulator === active
            return (
              <li key={emulator.id} className="group flex min-w-0 items-center">
                <ListRow
                  aria-current={isActive || undefined}
                  title={program}
                  onClick={() => chooseTerminal(sessionId, emulator)}
                  className={cn('text-secondary text-muted aria-[current]:text-fg', hasEnded && 'line-through')}
                >
                  <span className="truncate">{program}</span>
                </ListRow>
                <IconButton
                  icon={X}
                  size="sm"
                  label={t('terminal.close', { program })}
                  className={cn(
                    'transition-opacity group-hover:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100',
                    !isActive && 'opacity-0',
                  )}
                  onClick={() => close(emulator)}
                />
              </li>
            )
          })}
        </ul>
        <IconButton icon={Plus} label={t('terminal.new')} onClick={() => openTerminal(sessionId)} />
      </div>
      <div className="min-h-0 flex-1" onKeyDownCapture={leave}>
        {active && <PtyTerminal key={active.id} emulator={active} />}
      </div>
    </div>
  )
}

/** Whoever goes through tabs or sessions by keyboard is not caught in the terminal on the way. */
function wasOpenedByPointer(): boolean {
  const { activeElement, documentElement } = document
  return documentElement.dataset.focusSource === 'pointer' && activeElement?.matches('body, aside *') === true
}
