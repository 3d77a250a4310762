/*
 * Edits one vault entry, or a new one when none is given. All inputs write to a single
 * `SecretFields` object, which `findProblem` checks on every render and `toInput` turns into the
 * message for `vault:upsert`. Restoring an earlier value and deleting send their own messages and
 * do not save the edited fields. Each of the three calls `onBack` only after its change has
 * succeeded, so a failure leaves the page open with what was typed.
 */
import type { ListedVaultEntry, VaultGroup } from '@loomdesk/ipc/areas/vault'
import { LONGEST_ENTRY_NAME, LONGEST_SECRET } from '@loomdesk/ipc/constants/vault'
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { formatAge } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { useOrganizationId } from '../account/index.ts'
import { useProjects } from '../projects/index.ts'
import { EditorPage } from '../ui/EditorPage.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'
import { Button, ConfirmModal, Field, Icon, Input, Select, Switch, Textarea, useAttempt } from '../ui/index.ts'
import { EnvironmentChoice } from './EnvironmentChoice.tsx'
import { SecretGenerator } from './SecretGenerator.tsx'
import { readFields, readWebsite, type SecretFields, toInput } from './secretFields.ts'
import { changeVault } from './vault.ts'

interface SecretPageProps {
  /** Missing for a new one. */
  entry?: ListedVaultEntry | undefined
  groups: readonly VaultGroup[]
  /**
   * Offered as choices by `EnvironmentChoice`; the chosen ones are kept in `fields.environments`.
   */
  knownEnvironments: readonly string[]
  onBack(): void
}

export function SecretPage({ entry, groups, knownEnvironments, onBack }: SecretPageProps) {
  const { t } = useTranslation()
  // Read once when the page opens, so a later render with a newer entry does not overwrite what
  // the person is typing. The value starts empty even for a stored entry, because a listed entry
  // does not carry its secret.
  const [fields, setFields] = useState(() => readFields(entry))
  // False until the first attempt to save, so that a new, empty form does not open with errors.
  const [isChecked, setChecked] = useState(false)
  const [isShown, setShown] = useState(false)
  // Builds on the fields of the current render. Two calls in the same event would lose the first
  // one's part, so pass everything that changes together in one call.
  const change = (part: Partial<SecretFields>) => setFields({ ...fields, ...part })
  // Derived and not stored, so an error disappears as soon as its field is corrected, and the next
  // problem takes its place.
  const problem = findProblem(fields, entry)

  const save = async () => {
    setChecked(true)
    // Also keeps `toInput` from getting a website that it cannot read, which it would leave out
    // without a word.
    if (problem) return
    // The message carries `updatedAt` of the entry as this page holds it, beside the edited
    // fields. If the call fails, the error goes on to the caller of `save` and the page does not
    // close.
    await changeVault(invoke('vault:upsert', toInput(fields, entry)))
    onBack()
  }
  // Props shared by the inputs of one line. They are spread last, and the field's name serves both
  // as the input's name and as the key to change: typing in `inputOf('tags')` calls `change({
  // tags: ... })`.
  const inputOf = (field: 'name' | 'tags' | 'username' | 'website') => ({
    name: field,
    value: fields[field],
    autoComplete: 'off',
    spellCheck: false,
    onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
  })
  // Gives the text or false. As `findProblem` reports one problem at a time, at most one field
  // shows an error.
  const errorOf = (field: typeof problem, text: string) => isChecked && problem === field && text
  return (
    <EditorPage
      title={entry?.name ?? t('vault.newTitle')}
      back={t('vault.title')}
      action={entry && <DeleteButton entry={entry} onDeleted={onBack} />}
      isChanged={JSON.stringify(fields) !== JSON.stringify(readFields(entry))}
      onSave={save}
      onBack={onBack}
    >
      <Field label={t('vault.name')} error={errorOf('name', t('vault.nameRequired'))}>
        <Input data-autofocus={entry ? undefined : ''} maxLength={LONGEST_ENTRY_NAME} {...inputOf('name')} />
      </Field>
      <Field label={t('vault.username')} hint={t('vault.usernameHint')}>
        <Input maxLength={1000} {...inputOf('username')} />
      </Field>
      <div className="flex flex-col gap-2">
        <Field
          label={t('vault.value')}
          hint={t(entry ? 'vault.valueKept' : 'vault.valueHint')}
          error={errorOf('value', t('vault.valueRequired'))}
        >
          {/* A field of one line would lose line feeds, without which keys do not load. */}
          <Textarea
            name="value"
            minRows={1}
            maxRows={12}
            maxLength={LONGEST_SECRET}
            autoComplete="off"
            autoCapitalize="off"
            spellCheck={false}
            value={fields.value}
            onChange={(event) => change({ value: event.target.value })}
            className={isShown ? 'font-mono' : 'font-mono [-webkit-text-security:disc]'}
          />
        </Field>
        <SecretGenerator
          onGenerate={(value) => {
            // Only fills the field; the drawn value is not stored until the person saves. It is
            // shown at once, since nobody has typed it and it may need to be read.
            change({ value })
            setShown(true)
          }}
        >
          <Button
            variant="secondary"
            size="sm"
            aria-pressed={isShown}
            disabled={fields.value === ''}
            onClick={() => setShown(!isShown)}
          >
            {t(isShown ? 'vault.conceal' : 'vault.show')}
          </Button>
        </SecretGenerator>
      </div>
      <SettingRow label={t('vault.agentAllowed')} hint={t('vault.agentAllowedHint')}>
        <Switch
          aria-label={t('vault.agentAllowed')}
          checked={fields.agentAllowed}
          onCheckedChange={(agentAllowed) => change({ agentAllowed })}
        />
      </SettingRow>
      <Field
        label={t('vault.website')}
        hint={t('vault.websiteHint')}
        error={errorOf('website', t('vault.errors.origin'))}
      >
        <Input inputMode="url" {...inputOf('website')} />
      </Field>
      <div className="grid items-start gap-4 @md:grid-cols-2">
        <ProjectField projectId={fields.projectId} onChange={(projectId) => change({ projectId })} />
        <Field label={t('vault.group')}>
          <Select
            options={[
              { value: '', label: t('vault.noGroup') },
              ...groups.map(({ id, name }) => ({ value: id, label: name })),
            ]}
            value={fields.groupId}
            onChange={(event) => change({ groupId: event.target.value })}
            className="w-full"
          />
        </Field>
      </div>
      <EnvironmentChoice
        known={knownEnvironments}
        chosen={fields.environments}
        onChange={(environments) => change({ environments })}
      />
      <Field label={t('vault.tags')} hint={t('vault.tagsHint')}>
        <Input {...inputOf('tags')} />
      </Field>
      {entry && entry.replacedAt.length > 0 && <EarlierSecrets entry={entry} onRestored={onBack} />}
    </EditorPage>
  )
}

/**
 * Returns the first problem in the order of the fields on the page, or undefined when the fields
 * can be saved.
 */
function findProblem({ name, value, website }: SecretFields, entry?: ListedVaultEntry) {
  if (name.trim() === '') return 'name'
  // An existing entry may have an empty value, which means that the stored one stays.
  if (value === '' && !entry) return 'value'
  return readWebsite(website) === undefined ? 'website' : undefined
}

/**
 * Picks the project that the entry is for. The empty text stands for any project.
 */
function ProjectField({ projectId, onChange }: { projectId: string; onChange(projectId: string): void }) {
  const { t } = useTranslation()
  const { organizationId } = useOrganizationId()
  const { projects } = useProjects(organizationId)
  const options = projects.map(({ id, title }) => ({ value: id, label: title }))
  // The entry can name a project that the list does not have. An extra option keeps that id
  // selectable: with projects p1 and p2 and an entry for p9, the choices are any, p1, p2 and p9
  // under a general label. Saving other fields then leaves the project as it was.
  const isGone = projectId !== '' && !projects.some(({ id }) => id === projectId)
  return (
    <Field label={t('vault.project')}>
      <Select
        options={[
          { value: '', label: t('vault.anyProject') },
          ...options,
          ...(isGone ? [{ value: projectId, label: t('vault.goneProject') }] : []),
        ]}
        value={projectId}
        onChange={(event) => onChange(event.target.value)}
        className="w-full"
      />
    </Field>
  )
}

/** Earlier values, which can be restored when a website has refused the new one. */
function EarlierSecrets({ entry: { id, replacedAt }, onRestored }: { entry: ListedVaultEntry; onRestored(): void }) {
  const { t } = useTranslation()
  // Shared by all rows, so that while one value is being restored the buttons of the others are
  // off too.
  const { isBusy, attempt } = useAttempt()
  // The time at which a value was replaced tells the earlier values of an entry apart, and serves
  // as the key of its row too.
  const restore = async (time: string) => {
    await changeVault(invoke('vault:restore', { id, replacedAt: time }))
    pushToast({ title: t('vault.restored') })
    // Leaves the page, because its entry and fields date from before the change.
    onRestored()
  }
  return (
    <section aria-label={t('vault.earlier')} className="flex flex-col gap-1">
      <h3 className="font-medium">{t('vault.earlier')}</h3>
      {replacedAt.map((time) => (
        <div key={time} className="flex items-center justify-between gap-2">
          <span className="text-muted">{t('vault.replaced', { time: formatAge(Date.parse(time)) })}</span>
          <Button
            variant="secondary"
            size="sm"
            disabled={isBusy}
            onClick={() => void attempt(() => tellFailure(restore(time), t('vault.failed')))}
          >
            {t('vault.restore')}
          </Button>
        </div>
      ))}
    </section>
  )
}

/**
 * Asks before it deletes. The button only opens the question, and `remove` runs once the person
 * confirms.
 */
function DeleteButton({ entry, onDeleted }: { entry: ListedVaultEntry; onDeleted(): void }) {
  const { t } = useTranslation()
  const [isAsking, setAsking] = useState(false)
  const remove = async () => {
    // Sends the `updatedAt` that this page knows, as saving does, so that the request says which
    // state of the entry the person saw.
    await changeVault(invoke('vault:delete', { id: entry.id, expectedUpdatedAt: entry.updatedAt }))
    onDeleted()
  }
  return (
    <>
      <Button variant="ghost" onClick={() => setAsking(true)}>
        <Icon icon={Trash2} />
        {t('vault.delete')}
      </Button>
      <ConfirmModal
        open={isAsking}
        onOpenChange={setAsking}
        destructive
        title={t('vault.deleteTitle', { name: entry.name })}
        description={t('vault.deleteHint')}
        confirmLabel={t('vault.delete')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void tellFailure(remove(), t('vault.failed'))}
      />
    </>
  )
}
