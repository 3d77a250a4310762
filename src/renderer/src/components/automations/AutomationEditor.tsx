/*
 * Edits a new or an existing automation as a draft laid over the saved values. Saving validates
 * the fields, has a new time described by `describeSchedule` if needed, and then creates or
 * updates through the approver. Describing the time and rewriting tasks share one cancellable
 * slot, whose `work` locks the form and marks the page as incomplete. After an update the store is
 * reloaded and the draft shrinks to what is still unsaved.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { Automation, AutomationDetails, ScheduleDescription } from '@loomdesk/ipc/areas/scheduler'
import { type ReactNode, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useDraft } from '../../store/index.ts'
import { EditorPage } from '../ui/EditorPage.tsx'
import { Button, Spinner } from '../ui/index.ts'
import { create, describeSchedule, isRefusedFor, update } from './automationChanges.ts'
import {
  type AutomationFields,
  findProblem,
  isSomeFields,
  pickChanges,
  readFields,
  toInput,
} from './automationFields.ts'
import { AutomationForm, type WhenProblem } from './AutomationForm.tsx'
import { automationOf } from './automationStore.ts'
import { ScheduleFacts } from './ScheduleFacts.tsx'
import { useCancellable } from './useCancellable.ts'
import { useApprover } from './useApprover.ts'

interface AutomationEditorProps {
  /** Missing for a new one. */
  automation?: AutomationDetails
  action?: ReactNode
  onBack(): void
  onCreated?(automation: Automation): void
  /** What stands above the fields. */
  children?: ReactNode
}

/** Where people say what an automation is. Its time is in their own words, which a model reads before anything is saved. */
export function AutomationEditor({ automation, action, onBack, onCreated, children }: AutomationEditorProps) {
  const { t } = useTranslation()
  const approver = useApprover()
  /** What the person has written. The other fields follow the automation. */
  const draft = useDraft<Partial<AutomationFields>>(
    `automation ${automation?.scheduleId}`,
    {},
    { isKept: true, isUsable: isSomeFields },
  )
  // Problems stay hidden until the first attempt to save, so an untouched form does not open with
  // complaints.
  const [isChecked, setChecked] = useState(false)
  const [whenProblem, setWhenProblem] = useState<WhenProblem>()
  const [understood, setUnderstood] = useState<ScheduleDescription>()
  const [isCreating, setCreating] = useState(false)
  const [rewriteError, setRewriteError] = useState<string>()
  const { work, run, cancel } = useCancellable<'describe' | 'rewrite'>()

  const saved = readFields(automation)
  // The draft wins over the saved values. A field that is not in the draft shows the new value as
  // soon as the automation is reloaded.
  const fields = { ...saved, ...draft.value }
  const changes = pickChanges(saved, fields)
  // Decides whether saving must have the time read. A new automation without an event type always
  // needs it; an existing one only if its words or event type changed. Renaming one gives
  // `changes` with just `name`, so this is false and no model is asked.
  const isTimeNew = fields.eventType === '' && (!automation || 'scheduleText' in changes || 'eventType' in changes)
  const problem = findProblem(fields, isTimeNew)
  const change = (part: Partial<AutomationFields>) => {
    // A description or complaint belongs to the words it was made from, so it must go when they
    // change. Other fields leave it standing.
    if ('scheduleText' in part || 'eventType' in part) {
      setWhenProblem(undefined)
      setUnderstood(undefined)
    }
    // Reads the draft afresh instead of using `draft.value`, because `rewriteTasks` calls this
    // after a wait, when the value from its render may be out of date.
    draft.write({ ...draft.read(), ...part })
  }

  /** Answers nothing when the person has cancelled it, or has to say it in another way. */
  const readTime = async (): Promise<ScheduleDescription | undefined> => {
    setWhenProblem(undefined)
    try {
      return await run('describe', () => describeSchedule(fields.scheduleText.trim()))
    } catch (error) {
      const isModelMissing = isRefusedFor(error, 'model-unavailable')
      setWhenProblem(isModelMissing ? { reason: 'model' } : { reason: 'text', detail: formatError(error) })
      return undefined
    }
  }
  const save = async () => {
    setChecked(true)
    if (problem) return
    // Checked before `readTime`, which asks a model and costs money.
    if (!approver) throw new Error(t('automations.needsSession'))
    const time = isTimeNew ? await readTime() : undefined
    // `readTime` has already shown its error, or the person cancelled. Nothing is saved, and the
    // draft stays.
    if (isTimeNew && !time) return
    setUnderstood(time)
    if (automation) await saveChanges(automation, time)
    else await createIt(time)
  }
  const saveChanges = async (known: AutomationDetails, time: ScheduleDescription | undefined) => {
    // An update carries only changes, so a new time without an end sends `endsAt` as null
    // explicitly; leaving it out would not say that the end is gone.
    await update(known, { ...toInput(changes), ...(time && { ...time, endsAt: time.endsAt ?? null }) }, approver)
    // The reload must come before the draft is reduced. With "A" saved and "B" just sent, dropping
    // "B" from the draft first would make the field fall back to "A".
    await automationOf(known.scheduleId).reload()
    // Keeps what the person has written while this was being saved.
    draft.write(pickChanges(fields, { ...fields, ...draft.read() }))
    setUnderstood(undefined)
  }
  const createIt = async (time: ScheduleDescription | undefined) => {
    const { timeZone: timezone } = Intl.DateTimeFormat().resolvedOptions()
    // `work` is already unset once the time has been read, so this keeps the form locked during
    // creation. Updates have no such lock, which is why they must keep later edits.
    setCreating(true)
    try {
      // `time` is spread last, so whatever it contains takes precedence over the fields and the
      // browser's time zone.
      const created = await create({ ...toInput(fields), name: fields.name.trim(), timezone, ...time }, approver)
      // Reached only when creation succeeded; after a failure the draft is still there for another
      // attempt.
      draft.end()
      onCreated?.(created)
    } finally {
      setCreating(false)
    }
  }
  const rewriteTasks = async ({ scheduleId }: AutomationDetails) => {
    setRewriteError(undefined)
    try {
      const tasks = [...fields.tasks]
      const answer = await run('rewrite', () => invoke('scheduler:reprocessTasks', { scheduleId, tasks }))
      // The new tasks go into the draft like typed ones and count as unsaved changes. A cancelled
      // run gives no answer and leaves the tasks as they were.
      if (answer) change({ tasks: answer.tasks })
    } catch (error) {
      setRewriteError(formatError(error))
    }
  }

  return (
    <EditorPage
      title={automation?.name ?? t('automations.add')}
      back={t('automations.allAutomations')}
      action={action}
      isChanged={Object.keys(changes).length > 0}
      isIncomplete={work !== undefined}
      onSave={save}
      onBack={() => {
        draft.end()
        onBack()
      }}
    >
      {children}
      {!automation && !approver && <p className="text-pretty text-warning">{t('automations.needsSession')}</p>}
      <AutomationForm
        fields={fields}
        isNew={!automation}
        isLocked={work !== undefined || isCreating}
        problem={isChecked ? problem : undefined}
        whenProblem={whenProblem}
        onChange={change}
        onRewriteTasks={automation && (() => void rewriteTasks(automation))}
        rewriteError={rewriteError}
      />
      {understood && <ScheduleFacts {...understood} />}
      {work && (
        <output className="flex items-center gap-2">
          <Spinner />
          {t(work === 'describe' ? 'automations.describing' : 'automations.tasks.rewriting')}
          <Button size="sm" variant="secondary" onClick={cancel}>
            {t('common.cancel')}
          </Button>
        </output>
      )}
    </EditorPage>
  )
}
