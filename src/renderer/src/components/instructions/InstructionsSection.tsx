/*
 * Shows the global instructions, the rules and the commands that apply to the selected session.
 * One reading supplies both lists, while the global text is a config value and stays editable when
 * the lists are loading or have failed. Switching a command sends a request and then reads the
 * lists again.
 */
import type { CommandSource } from '@loomdesk/ipc/areas/instructions'
import { type ReactNode, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { onReturn, SharedReading, tellFailure, useConfigValue, useStore } from '../../store/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Field, InlineError, Skeleton, Switch, Textarea, useWrittenText } from '../ui/index.ts'
import { SourceList } from './SourceList.tsx'

/** What agents are told before anybody asks them anything, and what can be asked of them by its name. */
export function InstructionsSection() {
  const sessionId = useSelectedSession()?.id
  // A new key per session remounts the component, since the reading in its state is bound to the
  // session it was created with.
  return <Instructions key={sessionId} sessionId={sessionId} />
}

function Instructions({ sessionId }: { sessionId: string | undefined }) {
  const { t } = useTranslation()
  // `onReturn` is given as `follow`, so the lists can be read again without a remount.
  const [reading] = useState(
    () => new SharedReading({ read: () => invoke('instructions:list', { sessionId }), follow: onReturn }),
  )
  const { value, error } = useStore(reading)
  // Stands in for both lists, as they come from the same reading: a failure shows in each card,
  // and either retry reloads the two together.
  const missing =
    error === null ? <Skeleton className="h-12" /> : <InlineError onRetry={reading.reload}>{error}</InlineError>
  // The switch takes its position from the list and keeps none of its own, so it is the reload
  // that brings the new state to the screen.
  const toggle = async ({ path }: CommandSource, enabled: boolean) => {
    await tellFailure(invoke('skill:toggle', { sessionId, path, enabled }), t('instructions.switchFailed'))
    await reading.reload()
  }
  return (
    <>
      <SectionCard title={t('instructions.title')}>
        <GlobalInstructions />
        {value ? (
          <SourceList
            title={t('instructions.rules')}
            hint={t('instructions.rulesHint')}
            sources={value.rules}
            renderState={({ disabled }) => disabled && <State>{t('instructions.disabled')}</State>}
          />
        ) : (
          missing
        )}
      </SectionCard>
      <SectionCard title={t('instructions.commands')}>
        {value ? (
          <SourceList
            title={t('instructions.commandsTitle')}
            hint={t('instructions.commandsHint')}
            sources={value.commands}
            describe={({ description, hidden }) => ({
              description,
              note: hidden ? t('instructions.hidden') : undefined,
            })}
            renderState={(command) => <CommandState command={command} onToggle={toggle} />}
          />
        ) : (
          missing
        )}
      </SectionCard>
    </>
  )
}

interface CommandStateProps {
  command: CommandSource
  /**
   * `enabled` is the state wanted, the opposite of the `disabled` that the command carries.
   */
  onToggle(command: CommandSource, enabled: boolean): void
}

function CommandState({ command, onToggle }: CommandStateProps) {
  const { t } = useTranslation()
  const { name, disabled, hidden, switchable } = command
  // A command that is hidden or cannot be switched gets no control: it is labelled when disabled,
  // and otherwise `false` is returned, which React renders as nothing.
  if (hidden || !switchable) return disabled && <State>{t('instructions.disabled')}</State>
  return <Switch aria-label={name} checked={!disabled} onCheckedChange={(enabled) => onToggle(command, enabled)} />
}

function State({ children }: { children: ReactNode }) {
  return <span className="shrink-0 text-secondary text-muted">{children}</span>
}

/**
 * Takes no session, because this text is one setting for all of them.
 */
function GlobalInstructions() {
  const { t } = useTranslation()
  const [saved, save] = useConfigValue('globalInstructions', '')
  const text = useWrittenText(saved, save)
  return (
    <Field label={t('instructions.global')} hint={t('instructions.globalHint')}>
      <Textarea minRows={3} maxRows={16} placeholder={t('instructions.globalPlaceholder')} {...text} />
    </Field>
  )
}
