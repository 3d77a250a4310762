/*
 * Lists the registries for models and lets the person add, edit, hide and remove them. Each change
 * is a request over IPC that answers with the complete new list; take publishes it to the shared
 * modelSources and hands it to the parent, so the rows redraw from the store and not from a local
 * copy. The unsaved draft lives in SourcesModal, while SourceForm only shows it and reports edits.
 * A failed save appears in the form, whereas failed hiding or removing goes through tellFailure.
 */
import type { ChannelRequest } from '@loomdesk/ipc'
import type { ModelSource } from '@loomdesk/ipc/areas/ollama'
import { Eye, EyeOff, Pencil, Plus, Trash2 } from 'lucide-react'
import { useState, type SubmitEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import {
  Button,
  ConfirmModal,
  Field,
  Icon,
  IconButton,
  InlineError,
  Input,
  Modal,
  takeFocus,
  useAttempt,
} from '../ui/index.ts'
import { modelSources } from './modelSources.ts'

/**
 * The form edits exactly what the save request carries, so a draft can be sent as it is. A draft
 * made from a row has that row's id, one made from newSource has none.
 */
type Draft = ChannelRequest<'ollama:saveSource'>

/**
 * The form has no input for search, so an added source is saved with 'none' while an edited one
 * keeps its value. This object is reused for each new draft, which works because edits spread into
 * a fresh object and leave it unchanged.
 */
const newSource: Draft = { name: '', host: '', search: 'none' }

interface SourcesModalProps {
  onClose(): void
  /**
   * Gets the whole list after a change has succeeded, and is not called when the request fails.
   */
  onChange(sources: readonly ModelSource[]): void
}

/** The registries in which the person looks for models. */
export function SourcesModal({ onClose, onChange }: SourcesModalProps) {
  const { t } = useTranslation()
  // A missing value counts as an empty list, so the modal and its add button can render before the
  // sources have been read.
  const { value: sources = [], error } = useStore(modelSources)
  // Undefined means that no form is open, and the add button is shown in its place.
  const [draft, setDraft] = useState<Draft>()
  // Holds the whole source, not just its id, because the confirmation shows its name as well.
  // Undefined keeps the dialog closed.
  const [removed, setRemoved] = useState<ModelSource>()
  // Expects a request that has already been started. If it rejects, the await throws before
  // publish, so the store and the parent keep the old list and the caller gets the error.
  const take = async (changed: Promise<readonly ModelSource[]>) => {
    const all = await changed
    modelSources.publish(all)
    onChange(all)
  }
  // For hiding and removing, which have no form that could show a reason. Saving calls take
  // directly instead, since its error must reach SourceForm.
  const change = (changed: Promise<readonly ModelSource[]>) =>
    void tellFailure(take(changed), t('ollama.sourceNotChanged'))
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('ollama.sources')}
      description={t('ollama.sourcesHint')}
      className="max-w-130"
    >
      {error !== null && <InlineError onRetry={modelSources.reload}>{error}</InlineError>}
      <ul className="divide-y divide-border">
        {sources.map((source) => {
          const { id, name, host, hidden, builtin, search } = source
          return (
            <li key={id} className="flex items-center gap-1 py-1">
              <span className={hidden ? 'min-w-0 flex-1 text-muted' : 'min-w-0 flex-1'}>
                <span className="block truncate">{name}</span>
                {host && <span className="block truncate text-secondary text-muted">{host}</span>}
              </span>
              {!builtin && (
                <>
                  <IconButton
                    icon={Pencil}
                    label={t('ollama.editSource', { name })}
                    onClick={() => setDraft({ id, name, host, search })}
                  />
                  <IconButton
                    icon={Trash2}
                    label={t('ollama.removeSource', { name })}
                    onClick={() => setRemoved(source)}
                  />
                </>
              )}
              <IconButton
                icon={hidden ? EyeOff : Eye}
                label={t(hidden ? 'ollama.showSource' : 'ollama.hideSource', { name })}
                onClick={() => change(invoke('ollama:hideSource', { id, hidden: !hidden }))}
              />
            </li>
          )
        })}
      </ul>
      {draft ? (
        <SourceForm
          key={draft.id}
          draft={draft}
          onChange={setDraft}
          onSave={async () => {
            // The draft may be cleared only after this has succeeded. A refusal throws past the
            // next line, so the form stays open with what was typed and shows the reason.
            await take(invoke('ollama:saveSource', draft))
            setDraft(undefined)
          }}
          onCancel={() => setDraft(undefined)}
        />
      ) : (
        <Button variant="secondary" className="mt-3" onClick={() => setDraft(newSource)}>
          <Icon icon={Plus} />
          {t('ollama.addSource')}
        </Button>
      )}
      <ConfirmModal
        open={removed !== undefined}
        onOpenChange={() => setRemoved(undefined)}
        destructive
        title={t('ollama.removeSourceTitle', { name: removed?.name })}
        description={t('ollama.removeSourceHint')}
        confirmLabel={t('ollama.remove')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => removed && change(invoke('ollama:deleteSource', { id: removed.id }))}
      />
    </Modal>
  )
}

interface SourceFormProps {
  draft: Draft
  onChange(draft: Draft): void
  /** Fails with the reason why the source is refused. */
  onSave(): Promise<void>
  onCancel(): void
}

/**
 * Keeps no copy of the draft: each keystroke goes up through onChange and comes back as a prop.
 * The parent keys the form by the draft's id, so switching to another source mounts it anew and
 * drops an old error, while typing leaves the id and thus the focus alone.
 */
function SourceForm({ draft, onChange, onSave, onCancel }: SourceFormProps) {
  const { t } = useTranslation()
  const { isBusy, error, attempt } = useAttempt()
  // Enter in a field leads here too, but not while the save button is disabled, because browsers
  // do not submit through a disabled default button. A blank name therefore does not get this far.
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Takes the function itself, not its promise, so that the attempt covers the whole save and
    // can supply isBusy and error.
    void attempt(onSave)
  }
  return (
    <form noValidate autoComplete="off" onSubmit={submit} className="mt-3 flex flex-col gap-3">
      <div className="grid gap-3 sm:grid-cols-2">
        <Field label={t('ollama.sourceName')}>
          <Input
            ref={takeFocus}
            value={draft.name}
            onChange={(event) => onChange({ ...draft, name: event.target.value })}
          />
        </Field>
        <Field label={t('ollama.sourceHost')}>
          <Input
            value={draft.host}
            placeholder="registry.example.com"
            spellCheck={false}
            autoCapitalize="off"
            onChange={(event) => onChange({ ...draft, host: event.target.value })}
          />
        </Field>
      </div>
      {error && <InlineError>{error}</InlineError>}
      <div className="flex gap-2">
        <Button type="submit" disabled={draft.name.trim() === '' || isBusy}>
          {t('common.save')}
        </Button>
        <Button variant="secondary" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
      </div>
    </form>
  )
}
