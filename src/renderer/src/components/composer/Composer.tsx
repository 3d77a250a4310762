import { useContext, useEffect, useId, useRef, useState, type KeyboardEvent } from 'react'
import TextareaAutosize from 'react-textarea-autosize'
import { WorkbenchContext, type ComposerPlace } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn } from '../ui/index.ts'
import { pushToast } from '../../store/index.ts'
import { DictationFailure } from '../dictation/index.ts'
import { findPastedImages, isImageFile } from '../attachments/imageIntake.ts'
import { ImageStrip } from '../attachments/ImageStrip.tsx'
import type { Delivery } from '../sessions/outbox.ts'
import { COMPOSER_FOCUS_EVENT, type Prompt } from '../sessions/sessionDrafts.ts'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import type { MissingStep } from './missingStep.ts'
import { AlertsButton, ComposerAlerts } from './ComposerAlerts.tsx'
import { ComposerBar } from './ComposerBar.tsx'
import { HelpDialog } from './HelpDialog.tsx'
import { FileStrip } from './FileStrip.tsx'
import { isAgentCommand, matchSlashCommand } from './slashCommands.ts'
import { SuggestionList } from './SuggestionList.tsx'
import { useFileDrop } from './useFileDrop.ts'
import { listFiles, useFiles } from './useFiles.ts'
import { useImages } from './useImages.ts'
import { usePromptText } from './usePromptText.ts'
import { useSuggestionList } from './useSuggestionList.ts'

export interface ComposerProps {
  /** What is written is kept under this id. */
  draftId: string
  workspace: ComposerPlace
  placeholder: string
  /** Where the text goes, when that is not to the agent as its next message. */
  notice?: string | undefined
  settings: ComposerSettings
  /** Takes the place of settings and button, and of Enter. */
  missingStep?: MissingStep
  /** Invites to more than a line. */
  isTall?: boolean
  /** Has left the draft and is still shown, since nothing else shows it yet. */
  leaving?: Prompt
  /** Stops the running turn, when there is one. */
  onStop?(): void
  /** What else ends with the turn runs in them. */
  hasTerminals?: boolean
  /** The turn has been told to stop, and has not ended yet. */
  isStopping?: boolean
  /** In a low window it is no more than a line, so that what the person has to answer is in sight. */
  makesRoom?: boolean
  /** Runs "/clear". Where it is absent there is nothing to leave behind. */
  onClear?(): void
  /** Runs "/compact". Where it is absent there is no conversation yet. */
  onCompact?(): void
  /** Gets what has just left the draft. */
  onSubmit(prompt: Prompt, delivery: Delivery | undefined): void
  /** What went wrong with it. */
  error: string | null
}

// The browser itself is much faster with long texts. The component measures a second field with each key.
const GrowingField = CSS.supports('field-sizing', 'content') ? 'textarea' : TextareaAutosize

/** One surface: the text, with its images above and the settings of the next turn below. */
export function Composer({
  draftId,
  workspace,
  placeholder,
  notice,
  settings,
  missingStep,
  isTall = false,
  leaving,
  onStop,
  hasTerminals = false,
  isStopping = false,
  makesRoom = false,
  onClear,
  onCompact,
  onSubmit,
  error,
}: ComposerProps) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  const field = useRef<HTMLTextAreaElement>(null)
  const listId = useId()
  const prompt = usePromptText(draftId, field)
  const images = useImages(draftId, settings)
  const files = useFiles(draftId, 'sessionId' in workspace)
  const [isHelpOpen, setHelpOpen] = useState(false)
  const [closedAlerts, setClosedAlerts] = useState<string>()

  const text = leaving?.text ?? prompt.text
  const shownImages = leaving?.images ?? images.images
  const shownFiles = leaving ? listFiles(leaving) : files.attached

  // Agents need a word on what to do with images and files.
  const canSend = !leaving && text.trim() !== '' && !files.areOnTheirWay

  const alerts = [error, images.error, ...files.errors, settings.error].filter((message) => message !== null)
  const areAlertsOpen = alerts.length > 0 && closedAlerts !== alerts.join('\n')
  // The next failure shows itself again, also when it says the same.
  if (alerts.length === 0 && closedAlerts !== undefined) setClosedAlerts(undefined)
  const toggleAlerts = () => setClosedAlerts(areAlertsOpen ? alerts.join('\n') : undefined)

  useEffect(() => {
    const focus = (event: CustomEventInit<{ sessionId: string }>) => {
      if (event.detail?.sessionId === draftId) field.current?.focus()
    }
    window.addEventListener(COMPOSER_FOCUS_EVENT, focus)
    return () => window.removeEventListener(COMPOSER_FOCUS_EVENT, focus)
  }, [draftId])

  const run = ({ own, run: runContributed, text }: NonNullable<ReturnType<typeof matchSlashCommand>>) => {
    const { sessionId } = workspace
    if ((runContributed && !sessionId) || (own === 'compact' && !onCompact)) {
      // The text stays until there is a session.
      pushToast({ title: t('composer.needsSession') })
      return
    }
    prompt.write('', 0)
    if (own === 'clear') onClear?.()
    else if (own === 'compact') onCompact?.()
    else if (own === 'help') setHelpOpen(true)
    else if (workbench && sessionId) void runContributed?.(workbench, sessionId, text)
  }

  const list = useSuggestionList({ prompt, workspace, runCommand: run })
  const { suggestions } = list

  const attach = (given: readonly File[]) => {
    const { pictures = [], others = [] } = Object.groupBy(given, (file) => (isImageFile(file) ? 'pictures' : 'others'))
    if (pictures.length > 0) void images.attach(pictures)
    if (others.length > 0) files.attach(others)
    field.current?.focus()
  }
  const isFileOver = useFileDrop(attach)

  const removeImage = (index: number) => {
    images.remove(index)
    field.current?.focus()
  }

  const submit = (delivery?: Delivery) => {
    const command = matchSlashCommand(text)
    if (missingStep) missingStep.run()
    else if (command) run(command)
    else if (canSend) {
      images.clearError()
      files.clearError()
      onSubmit(prompt.take(), isAgentCommand(text) ? 'queue' : delivery)
    }
  }

  const handleKey = (event: KeyboardEvent) => {
    const { key, shiftKey, altKey, ctrlKey, metaKey } = event
    // The Enter that ends a composed character is not meant for the composer.
    if (event.nativeEvent.isComposing || shiftKey || altKey) return
    const isHandled =
      list.takeKey(key) ||
      (key === 'ArrowUp' && prompt.browse(-1)) ||
      (key === 'ArrowDown' && prompt.browse(1)) ||
      (key === 'Escape' && areAlertsOpen && (toggleAlerts(), true))
    if (isHandled || key === 'Enter') event.preventDefault()
    // A key that is held down may have begun on the button that stops.
    if (!isHandled && key === 'Enter' && !event.repeat) submit(ctrlKey || metaKey ? 'queue' : 'steer')
  }

  return (
    <div className="relative w-full">
      {suggestions && (
        <SuggestionList
          id={listId}
          suggestions={suggestions}
          active={list.active}
          onActivate={list.mark}
          onPick={list.pick}
        />
      )}
      <div
        className={cn(
          'relative rounded-dialog border border-border bg-surface transition-colors has-[textarea:focus]:border-border-strong',
          isFileOver && 'border-accent! bg-accent/5',
        )}
      >
        {areAlertsOpen && <ComposerAlerts messages={alerts} />}
        {notice && (
          <p id={`${listId}-notice`} className="truncate border-b border-border px-3.5 py-2 text-secondary text-muted">
            {notice}
          </p>
        )}
        <DictationFailure draftId={draftId} />
        {shownImages.length > 0 && <ImageStrip images={shownImages} onRemove={leaving ? undefined : removeImage} />}
        {(shownFiles.length > 0 || files.uploads.pendingUploads.length > 0 || files.uploads.recoveryError) && (
          <FileStrip
            attached={shownFiles}
            pending={files.uploads.pendingUploads}
            recoveryError={files.uploads.recoveryError}
            onRemove={leaving ? undefined : files.remove}
            onCancel={(clientId) => void files.uploads.cancelPendingUpload(clientId)}
            onRetry={files.uploads.retryUpload}
            onRecover={files.uploads.retryRecovery}
          />
        )}
        <GrowingField
          ref={field}
          aria-label={t('composer.label')}
          aria-describedby={notice && `${listId}-notice`}
          aria-autocomplete="list"
          aria-controls={suggestions && listId}
          aria-activedescendant={suggestions && `${listId}-${list.active}`}
          enterKeyHint="send"
          data-global-shortcuts
          placeholder={shownImages.length + shownFiles.length > 0 ? t('composer.placeholderFiles') : placeholder}
          readOnly={leaving !== undefined}
          value={text}
          onChange={({ target }) => {
            list.reset()
            prompt.write(target.value, target.selectionStart, target.selectionEnd)
          }}
          onSelect={({ currentTarget }) => prompt.select(currentTarget.selectionStart, currentTarget.selectionEnd)}
          onKeyDown={handleKey}
          onPaste={(event) => {
            const files = findPastedImages(event.clipboardData)
            if (files.length === 0) return
            event.preventDefault()
            attach(files)
          }}
          className={cn(
            'block field-sizing-content max-h-76 w-full resize-none overflow-y-auto bg-transparent px-3.5 pt-3 pb-1',
            'text-conversation text-fg outline-none pointer-coarse:text-[16px]',
            isTall ? 'min-h-22' : 'min-h-10 pointer-coarse:min-h-11',
            makesRoom && 'low:max-h-16 low:py-2 low:pr-28 low:placeholder:truncate pointer-coarse:low:pr-40',
          )}
        />
        {missingStep ? (
          <div className="flex items-center gap-2 p-2 pt-1 max-sm:flex-col max-sm:items-stretch">
            <p className="flex-1 px-1.5 text-pretty text-muted">{missingStep.reason}</p>
            <Button onClick={missingStep.run}>{missingStep.label}</Button>
          </div>
        ) : (
          <ComposerBar
            draftId={draftId}
            settings={settings}
            makesRoom={makesRoom}
            alerts={alerts.length > 0 && <AlertsButton open={areAlertsOpen} onToggle={toggleAlerts} />}
            canSend={canSend}
            isStopping={isStopping}
            hasTerminals={hasTerminals}
            onAttach={attach}
            onStop={onStop}
            onSend={() => submit()}
            focusText={() => field.current?.focus()}
          />
        )}
      </div>
      <HelpDialog open={isHelpOpen} onOpenChange={setHelpOpen} />
    </div>
  )
}
