/*
 * The editor for one agent profile, new or existing. The caller holds the edited `fields`, and
 * every input reports a full new set through `onChange`, so the page itself remembers only whether
 * a save was tried. Saving first runs `findProblem` and calls `onSave` only when it finds nothing.
 * The tools and skills to choose from are loaded separately, and the form works without them.
 */
import type { CommandSource } from '@loomdesk/ipc/areas/instructions'
import type { AgentProfile, ProfileTool } from '@loomdesk/ipc/areas/profile'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { EditorPage } from '../ui/EditorPage.tsx'
import { Field, Input, SegmentedControl, Textarea } from '../ui/index.ts'
import { EffortSelect } from './EffortSelect.tsx'
import { NameChoice } from './NameChoice.tsx'
import { findProblem, type ProfileFields, type ProfileProblem, readFields } from './profileFields.ts'
import { ProfileModels } from './ProfileModels.tsx'

interface ProfilePageProps {
  /** Missing for a new one. */
  profile?: AgentProfile | undefined
  /** Whose project can have profiles of its own. */
  sessionId?: string | undefined
  /** What has been changed and not saved. */
  fields: ProfileFields
  /** The file has changed as well. */
  hasConflict?: boolean
  /**
   * Gets all fields, not only the changed one.
   */
  onChange(fields: ProfileFields): void
  /**
   * Called only with fields in which `findProblem` has found nothing.
   */
  onSave(): Promise<void>
  onBack(): void
}

/**
 * Offered only while the profile lists no models, since then no model can say which levels it has.
 * With models, the effort is set for each of them in `ProfileModels`.
 */
const levels = ['low', 'medium', 'high', 'xhigh', 'max']

/** One profile, or one to be. What most people need stands first. */
export function ProfilePage(props: ProfilePageProps) {
  // The scope can be chosen with a session, or where it already is `project`, so that a project's
  // profile does not lose the control when no session is given.
  const { profile, sessionId, fields, hasConflict = false, onChange, onSave, onBack } = props
  const { t } = useTranslation()
  // Stays false until the first attempt to save, so an empty new form does not open full of
  // errors.
  const [isChecked, setChecked] = useState(false)
  const { tools, skills } = useChoices(sessionId)
  // Worked out again on each render, so after a failed save the message goes as soon as the field
  // is right. There is one problem at a time, and it is shown at its own field.
  const problem = isChecked ? findProblem(fields) : undefined

  // Builds on the fields of this render, so several changes at once belong in one call: a second
  // call would start from the same old fields and undo the first. Spreading the old fields first
  // also keeps their order, which matters because unsaved changes are found by comparing JSON.
  const change = (part: Partial<ProfileFields>) => onChange({ ...fields, ...part })
  const save = async () => {
    setChecked(true)
    // Asks again instead of using `problem`, which in this render is still undefined on the first
    // attempt, as `setChecked` takes effect only with the next one.
    if (!findProblem(fields)) await onSave()
  }
  // The props shared by the four text inputs. The number of iterations is held as typed text too,
  // so a half-typed value is not lost.
  const inputOf = (field: 'description' | 'maxIterations' | 'name' | 'systemPrompt') => ({
    name: field,
    value: fields[field],
    autoComplete: 'off',
    onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
  })
  // Gives a text only to the field that the problem is about; the others get undefined and show no
  // error.
  const errorOf = (field: ProfileProblem) => (problem === field ? t(`profiles.missing.${field}`) : undefined)
  return (
    <EditorPage
      title={profile?.name ?? t('profiles.add')}
      back={t('profiles.title')}
      isChanged={JSON.stringify(fields) !== JSON.stringify(readFields(profile))}
      onSave={save}
      onBack={onBack}
    >
      <Field label={t('profiles.name')} error={errorOf('name')}>
        <Input data-autofocus={profile ? undefined : ''} maxLength={100} {...inputOf('name')} />
      </Field>
      <Field label={t('profiles.description')} hint={t('profiles.descriptionHint')} error={errorOf('description')}>
        <Textarea minRows={1} {...inputOf('description')} />
      </Field>
      <Field label={t('profiles.systemPrompt')} hint={t('profiles.systemPromptHint')} error={errorOf('systemPrompt')}>
        <Textarea minRows={6} maxRows={24} {...inputOf('systemPrompt')} />
      </Field>
      {(sessionId !== undefined || fields.scope === 'project') && (
        <SegmentedControl
          label={t('profiles.scope')}
          options={(['global', 'project'] as const).map((value) => ({ value, label: t(`profiles.scopes.${value}`) }))}
          value={fields.scope}
          onValueChange={(scope) => change({ scope })}
          className="self-start"
        />
      )}
      <ProfileModels models={fields.models} onChange={(models) => change({ models })} />
      {fields.models.length === 0 && (
        <div className="flex items-center gap-2">
          {t('profiles.effort')}
          <EffortSelect
            label={t('profiles.effort')}
            levels={levels}
            value={fields.reasoningEffort}
            onChange={(reasoningEffort) => change({ reasoningEffort })}
          />
        </div>
      )}
      <NameChoice
        label={t('profiles.tools')}
        allLabel={t('profiles.allTools')}
        searchLabel={t('profiles.searchTools')}
        options={tools}
        names={fields.tools}
        onChange={(names) => change({ tools: names })}
        preset={{
          label: t('profiles.onlyReading'),
          names: tools.filter(({ isReadOnly }) => isReadOnly).map(({ name }) => name),
        }}
      />
      <NameChoice
        label={t('profiles.skills')}
        allLabel={t('profiles.allSkills')}
        searchLabel={t('profiles.searchSkills')}
        options={skills}
        names={fields.skills}
        onChange={(names) => change({ skills: names })}
      />
      <Field
        label={t('profiles.maxIterations')}
        hint={t('profiles.maxIterationsHint')}
        error={errorOf('maxIterations')}
      >
        <Input inputMode="numeric" className="w-24" {...inputOf('maxIterations')} />
      </Field>
      {profile && (
        <p className="text-secondary wrap-anywhere text-muted">{t('profiles.file', { file: profile.path })}</p>
      )}
      {hasConflict && <p className="text-warning">{t('profiles.conflict')}</p>}
    </EditorPage>
  )
}

/** What the agent could have. Without an answer, names can still be typed. */
function useChoices(sessionId: string | undefined) {
  // Both lists start empty, and a failed call leaves its list as it was, with no error shown.
  const [tools, setTools] = useState<readonly ProfileTool[]>([])
  const [commands, setCommands] = useState<readonly CommandSource[]>([])
  useEffect(() => {
    // The two calls run side by side, so tools can appear while the skills are still loading, and
    // one may fail without the other.
    invoke('profile:tools', { sessionId }).then(setTools, () => {})
    invoke('instructions:list', { sessionId }).then(
      (listing) => setCommands(listing.commands),
      () => {},
    )
  }, [sessionId])
  // Only skills that are in use and visible are offered. A disabled one that the profile already
  // names still gets a row in `NameChoice`, among the names without an option.
  return { tools, skills: commands.filter(({ kind, disabled, hidden }) => kind === 'skill' && !disabled && !hidden) }
}
