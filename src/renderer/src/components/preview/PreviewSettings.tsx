/*
 * Shows the preview recipes of one project and lets a person add, edit and remove them, allow the
 * signed-in browser, and sign it out again. All changes go through one function, which sends them
 * to the bridge and publishes the answer as the new settings, so the list needs no second read.
 * The recipe being written lives in a draft outside the editor, as a form of plain strings, and
 * becomes a recipe only when it is saved. Removing and signing out are first confirmed in a
 * dialog.
 */
import type { PreviewSettingsInput } from '@loomdesk/ipc/areas/preview'
import { PREVIEW_PORT_PLACEHOLDER } from '@loomdesk/ipc/constants/preview'
import { formatError } from '@loomdesk/engine-shared/browser'
import { Pencil, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, isRemoteClient } from '../../ipc/index.ts'
import { SharedReading, useDraft, useStore } from '../../store/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import {
  Button,
  ConfirmModal,
  Field,
  Icon,
  IconButton,
  InlineError,
  Input,
  SegmentedControl,
  Skeleton,
  Switch,
  takeFocus,
  Textarea,
  useAttempt,
} from '../ui/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'
import { emptyForm, findMistake, namesPort, type RecipeForm, toForm, toRecipe } from './recipeForm.ts'

/** How the project of the open session is started, so that agents can show it. */
export function PreviewSettings() {
  const { t } = useTranslation()
  const session = useSelectedSession()
  const { id, projectId } = session ?? {}
  // Both ids are needed, and a remote client gets no recipes even when it has them. Since this is
  // a constant, TypeScript also takes the ids as defined wherever it is true.
  const isKnown = !isRemoteClient && id !== undefined && projectId !== undefined
  return (
    <SectionCard title={t('preview.title')}>
      {isKnown ? (
        <ProjectPreviews key={`${id} ${projectId}`} sessionId={id} projectId={projectId} />
      ) : (
        <p className="text-pretty text-muted">{t(isRemoteClient ? 'preview.localOnly' : 'preview.projectRequired')}</p>
      )}
    </SectionCard>
  )
}

/**
 * Omit on a union keeps only the fields that its members share. The conditional type applies it to
 * one member after the other, so "delete" keeps its name and "authenticate" its enabled.
 */
type Change<Input = PreviewSettingsInput> = Input extends unknown ? Omit<Input, 'projectId' | 'sessionId'> : never

/**
 * The reading is made once per mount and holds on to the ids it was made with. That is why
 * PreviewSettings gives this component a key of both ids: another session or project mounts it
 * anew.
 */
export function ProjectPreviews({ sessionId, projectId }: { sessionId: string; projectId: string }) {
  const { t } = useTranslation()
  const [reading] = useState(
    () => new SharedReading({ read: () => invoke('preview:settings', { sessionId, projectId, action: 'read' }) }),
  )
  const { value: settings, error: readError } = useStore(reading)
  const [notice, setNotice] = useState<'preview.saved' | 'preview.signedOut'>()
  // The name of the recipe that the person is asked about. The dialog is open as long as there is
  // one, so it is defined when they confirm.
  const [removed, setRemoved] = useState<string>()
  const [isRevoking, setRevoking] = useState(false)
  // Undefined means that no editor is open. The key names the project alone, so sessions of the
  // same project refer to the same draft.
  const draft = useDraft<RecipeForm | undefined>(`preview recipe ${projectId}`, undefined)
  const { isBusy, error, attempt } = useAttempt()
  // Sends one change and answers whether that worked. A change can be a function of the form: it
  // runs inside the attempt, so what it throws is shown like a failed call. The old notice goes
  // first, or "saved" would stand beside a new error.
  const apply = (change: Change | ((form: RecipeForm) => Change)) => {
    setNotice(undefined)
    return attempt(async () => {
      const input = typeof change === 'function' ? change(draft.value ?? emptyForm) : change
      // The ids come last in the object, so nothing in the change can replace them.
      reading.publish(await invoke('preview:settings', { ...input, sessionId, projectId }))
      setNotice(input.action === 'revoke' ? 'preview.signedOut' : 'preview.saved')
    })
  }
  if (!settings) {
    // Neither settings nor an error: the first read is still under way.
    if (readError === null) return <Skeleton className="h-12" />
    return <InlineError onRetry={reading.reload}>{readError}</InlineError>
  }
  const save = async () => {
    const isSaved = await apply((form) => {
      // Known mistakes have a text of their own and are looked for first. What toRecipe still
      // objects to gets the general sentence with the detail in it.
      const mistake = findMistake(form)
      if (mistake) throw new Error(t(mistake))
      const recipe = readRecipe(form, (detail) => t('preview.invalidInput', { detail }))
      return { action: 'save', name: recipe.name, recipe }
    })
    // The editor closes only after a successful save. After a failure the form stays as it was
    // typed, below it the error.
    if (isSaved) draft.end()
  }
  const remove = async (name: string) => {
    // An open editor closes only if it holds the recipe that was removed. With "web" in the
    // editor, removing "api" leaves it open, and so does a removal that fails.
    if ((await apply({ action: 'delete', name })) && draft.value?.name === name) draft.end()
  }
  return (
    <>
      <p className="text-secondary text-pretty text-muted">{t('preview.hint')}</p>
      {settings.recipes.map((found) => (
        <div key={found.name} className="flex items-center gap-2">
          <div className="min-w-0 flex-1">
            <div className="truncate font-medium">{found.name}</div>
            {'recipe' in found ? (
              <div className="truncate font-mono text-code text-muted">
                {[found.recipe.command, ...found.recipe.args].join(' ')}
              </div>
            ) : (
              <p className="text-secondary wrap-anywhere text-warning">{found.error}</p>
            )}
          </div>
          {'recipe' in found && (
            <IconButton
              icon={Pencil}
              label={t('preview.edit', { name: found.name })}
              onClick={() => draft.write(toForm(found.recipe))}
            />
          )}
          <IconButton
            icon={Trash2}
            label={t('preview.remove', { name: found.name })}
            onClick={() => setRemoved(found.name)}
          />
        </div>
      ))}
      {draft.value ? (
        <RecipeEditor
          form={draft.value}
          isBusy={isBusy}
          onChange={draft.write}
          onSave={() => void save()}
          onClose={draft.end}
        />
      ) : (
        <div>
          <Button variant="secondary" size="sm" onClick={() => draft.write(emptyForm)}>
            <Icon icon={Plus} size="sm" />
            {t('preview.add')}
          </Button>
        </div>
      )}
      {error !== undefined && <InlineError>{error}</InlineError>}
      <SettingRow label={t('preview.consent')} hint={t('preview.consentHint')}>
        <Switch
          aria-label={t('preview.consent')}
          checked={settings.authenticatedBrowser}
          disabled={isBusy}
          onCheckedChange={(enabled) => void apply({ action: 'authenticate', enabled })}
        />
      </SettingRow>
      <div className="flex flex-wrap items-center gap-2">
        <Button variant="secondary" size="sm" disabled={isBusy} onClick={() => setRevoking(true)}>
          {t('preview.revoke')}
        </Button>
        <output className="text-secondary text-muted empty:hidden">{notice && t(notice)}</output>
      </div>
      <ConfirmModal
        open={removed !== undefined}
        destructive
        onOpenChange={() => setRemoved(undefined)}
        title={t('preview.removeTitle', { name: removed })}
        description={t('preview.removeHint')}
        confirmLabel={t('preview.removeConfirm')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void remove(removed!)}
      />
      <ConfirmModal
        open={isRevoking}
        destructive
        onOpenChange={setRevoking}
        title={t('preview.revokeTitle')}
        description={t('preview.revokeHint')}
        confirmLabel={t('preview.revoke')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void apply({ action: 'revoke' })}
      />
    </>
  )
}

/**
 * The form belongs to the parent. The editor keeps no copy, so it shows a change only once
 * onChange has brought it back as a new form.
 */
interface RecipeEditorProps {
  form: RecipeForm
  isBusy: boolean
  onChange(form: RecipeForm): void
  onSave(): void
  onClose(): void
}

/**
 * Edits all fields of a recipe as text. Its only own state is whether the further fields are
 * shown. Closing those discards nothing, since their values are in the form. The same holds for
 * the port fields: choosing another mode hides the values of the old one but keeps them.
 */
function RecipeEditor({ form, isBusy, onChange, onSave, onClose }: RecipeEditorProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Ties an input to one field of the form. Spelling correction and capitals are off because
  // commands, paths and names must stay exactly as typed.
  const bind = (key: keyof RecipeForm) => ({
    value: form[key],
    spellCheck: false,
    autoCapitalize: 'off',
    // Hands over the whole form with one field replaced, since the parent stores it as one value.
    onChange: (event: { target: { value: string } }) => onChange({ ...form, [key]: event.target.value }),
  })
  // Used in the hint and in the example command, so that both show the same placeholder.
  const placeholder = PREVIEW_PORT_PLACEHOLDER
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        onSave()
      }}
    >
      <Field label={t('preview.name')}>
        <Input ref={takeFocus} placeholder={t('preview.namePlaceholder')} {...bind('name')} />
      </Field>
      <Field
        label={t('preview.command')}
        hint={t(namesPort(form) ? 'preview.commandHint' : 'preview.portMissing', { placeholder })}
      >
        <Input
          className="font-mono text-code"
          placeholder={`npm run dev -- --port ${placeholder}`}
          {...bind('command')}
        />
      </Field>
      <DisclosureButton isOpen={isOpen} onClick={() => setOpen(!isOpen)}>
        {t('preview.more')}
      </DisclosureButton>
      {isOpen && (
        <div className="grid gap-3 @md:grid-cols-2">
          <Field label={t('preview.args')} hint={t('preview.argsHint')}>
            <Textarea className="font-mono text-code" {...bind('args')} />
          </Field>
          <Field label={t('preview.env')} hint={t('preview.envHint')}>
            <Textarea className="font-mono text-code" {...bind('env')} />
          </Field>
          <Field label={t('preview.folder')} hint={t('preview.folderHint')}>
            <Input {...bind('cwd')} />
          </Field>
          <div className="flex flex-col gap-1.5">
            <span className="font-medium">{t('preview.port')}</span>
            <SegmentedControl
              label={t('preview.port')}
              value={form.portMode}
              options={(['auto', 'fixed', 'range'] as const).map((value) => ({
                value,
                label: t(`preview.ports.${value}`),
              }))}
              onValueChange={(portMode) => onChange({ ...form, portMode })}
            />
            <div className="flex gap-2">
              {form.portMode === 'fixed' && (
                <Input aria-label={t('preview.port')} inputMode="numeric" {...bind('port')} />
              )}
              {form.portMode === 'range' && (
                <>
                  <Input aria-label={t('preview.from')} inputMode="numeric" {...bind('from')} />
                  <Input aria-label={t('preview.to')} inputMode="numeric" {...bind('to')} />
                </>
              )}
            </div>
          </div>
          <Field label={t('preview.path')} hint={t('preview.pathHint')}>
            <Input {...bind('urlPath')} />
          </Field>
          <Field label={t('preview.wait')} hint={t('preview.waitHint')}>
            <Input inputMode="numeric" {...bind('timeoutMs')} />
          </Field>
        </div>
      )}
      <div className="flex gap-2">
        <Button type="submit" size="sm" disabled={isBusy || !form.name.trim() || !form.command.trim()}>
          {t('common.save')}
        </Button>
        <Button variant="ghost" size="sm" onClick={onClose}>
          {t('common.cancel')}
        </Button>
      </div>
    </form>
  )
}

/**
 * Turns the form into a recipe, and puts what went wrong into a sentence the person can read. The
 * caller passes that sentence in, because the translation comes from a hook and this function is
 * outside the component.
 */
function readRecipe(form: RecipeForm, describe: (detail: string) => string): ReturnType<typeof toRecipe> {
  try {
    return toRecipe(form)
  } catch (error) {
    // The first error is kept as the cause, so its stack is not lost behind the translated text.
    throw new Error(describe(formatError(error)), { cause: error })
  }
}
