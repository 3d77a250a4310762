/*
 * Edits the fields of one task in a form. Only touched fields go into a draft, and each shown
 * value is the draft's or else that of the live item. What differs between the two is worked out
 * at each drawing and decides whether there is anything to save and whether leaving has something
 * to lose. Releasing a pin goes to the plan at once, apart from the form.
 */
import type { PinnableField, PlanItem } from '@loomdesk/ipc/areas/plan'
import { useState, type ReactNode, type SubmitEvent } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { EffortSelect } from '../profiles/EffortSelect.tsx'
import { useAgentNames } from '../profiles/profilesOf.ts'
import { useProjectFolder } from '../projects/projects.ts'
import { useModelOptions } from '../providers/index.ts'
import { Button, Field, InlineError, Modal, Select, Textarea, useAttempt, useLeaving } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { AttachmentsEditor } from './AttachmentsEditor.tsx'
import { PinBadge } from './PinBadge.tsx'
import { findWorker, type PlanPlace } from './planCache.ts'
import type { TaskDetails } from './planEdits.ts'
import { chosenOf, findChanges } from './taskChoices.ts'
import { TaskRecord } from './TaskRecord.tsx'
import { useSessionPlan } from './useSessionPlan.ts'

interface TaskDetailsDialogProps extends PlanPlace, DialogProps {
  /** The task as it was when the dialog was opened. */
  item: PlanItem
}

/**
 * Corrects a task. What the person has not touched follows the agents meanwhile, and stays theirs; what was typed stays until
 * it is saved.
 */
export function TaskDetailsDialog({ item: opened, onClose, ...place }: TaskDetailsDialogProps) {
  const { t } = useTranslation()
  const { sessionId, projectId, executionSessionId } = place
  const { plan, edits } = useSessionPlan(sessionId, projectId, executionSessionId)
  // Looked up by id at each drawing, so that untouched fields show the latest values. The opened
  // task stands in when the plan does not have it.
  const item = plan?.items.find(({ id }) => id === opened.id) ?? opened
  // A missing or undefined field is untouched. For agent, model and effort, null is a choice of
  // its own: back to automatic.
  const [draft, setDraft] = useState<TaskDetails>({})
  const { isBusy, error, attempt } = useAttempt()
  const { options } = useModelOptions()
  const workerId = findWorker(place)
  const folder = useProjectFolder(workerId === undefined ? projectId : undefined)
  const agents = useAgentNames(workerId, folder)

  // Compares with the item as it is now, not as it was at opening.
  const changes = findChanges(item, draft)
  const isChanged = Object.keys(changes).length > 0
  // Closing through the modal itself goes by way of leave, while Cancel and a finished save call
  // onClose directly.
  const { leave, question } = useLeaving(isChanged, onClose)
  // Merges into the latest draft, so two changes in a row do not lose the first.
  const change = (part: TaskDetails) => setDraft((draft) => ({ ...draft, ...part }))
  const save = async (event: SubmitEvent) => {
    event.preventDefault()
    // Enter in the title submits the form by script, which the disabled button does not prevent,
    // so an empty title has to be stopped here, too.
    if (changes.title === '') return
    await attempt(async () => {
      // With no differences, saving writes nothing and only closes. If the edit fails, onClose is
      // not reached and the draft remains.
      if (isChanged) await edits.setTaskDetails(item.id, changes)
      onClose()
    })
  }

  // An emptied field is the empty text, which ?? keeps. With || the old text would come back as
  // soon as the last letter was deleted.
  const textOf = (field: 'title' | 'note' | 'doneWhen') => ({
    value: draft[field] ?? item[field] ?? '',
    onChange: ({ target }: { target: { value: string } }) => change({ [field]: target.value }),
  })
  // Tests for undefined instead of using ??, since null in the draft has to win. If "x" was chosen
  // and the draft says null, the result is null and the select shows automatic.
  const choiceOf = (field: 'agent' | 'model' | 'effort') => {
    const value = draft[field]
    return value === undefined ? chosenOf(item, field) : value
  }
  /** Names what agents have written, who may choose something else. */
  const automatic = (field: 'agent' | 'model') => {
    // A value counts as automatic when chosenOf finds no choice for it. The agent "x" then appears
    // behind the label, after a colon, and without a value the label stands alone.
    const current = chosenOf(item, field) === null ? item[field] : undefined
    return { value: '', label: [t('planPieces.agentAuto'), current].filter(Boolean).join(': ') }
  }
  // Lays the badge over the upper right corner of a field, whatever the field is.
  const pinned = (field: PinnableField, children: ReactNode) => (
    <div className="relative">
      {children}
      <span className="absolute top-0 right-0">
        <PinBadge
          isPinned={item.pinnedFields?.includes(field) ?? false}
          onRelease={() => {
            // Takes the field out of the draft as well, or what was typed would hide the plan's
            // value and be written at the next save.
            change({ [field]: undefined })
            void tellFailure(edits.unpinField(item.id, field), t('planPanel.notChanged'))
          }}
        />
      </span>
    </div>
  )

  const agent = choiceOf('agent')
  const model = choiceOf('model')
  const effort = choiceOf('effort')
  // Without a model, the common levels are offered. A model that is not among the options, or
  // names no levels, offers none.
  const levelsOf = (modelId: string | null) =>
    modelId === null
      ? commonLevels
      : (options.find((option) => option.modelId === modelId)?.reasoning?.effortLevels ?? [])
  // Hidden models cannot be picked here, though levelsOf still finds their levels.
  const models = new Map(options.flatMap(({ hidden, modelId, label }) => (hidden ? [] : [[modelId, label] as const])))
  // Keeps a chosen model that is hidden or gone selectable, as the select needs an option for its
  // current value.
  if (model !== null && !models.has(model)) models.set(model, t('taskDetails.gone', { name: model }))

  return (
    <Modal
      open
      onOpenChange={leave}
      title={t('taskDetails.title')}
      className="max-w-130"
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form="task-details" disabled={isBusy || changes.title === ''}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <form id="task-details" noValidate onSubmit={(event) => void save(event)} className="flex flex-col gap-4">
        {pinned(
          'title',
          <Field label={t('taskDetails.name')}>
            <Textarea
              minRows={1}
              maxRows={6}
              {...textOf('title')}
              onKeyDown={(event) => {
                // Enter saves instead of breaking the line, also together with Shift. While an
                // input method is composing, the key is left to it.
                if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
                event.preventDefault()
                // Unlike submit(), this fires the submit event, which is where save is called.
                event.currentTarget.form?.requestSubmit()
              }}
            />
          </Field>,
        )}
        {pinned(
          'note',
          <Field label={t('taskDetails.note')}>
            <Textarea minRows={2} maxRows={12} {...textOf('note')} />
          </Field>,
        )}
        {pinned(
          'doneWhen',
          <Field label={t('taskDetails.doneWhen')} hint={t('taskDetails.doneWhenHint')}>
            <Textarea minRows={1} maxRows={8} {...textOf('doneWhen')} />
          </Field>,
        )}
        {pinned(
          'agent',
          <Field label={t('planPanel.agent')}>
            <Select
              className="w-full"
              value={agent ?? ''}
              onChange={({ target }) => change({ agent: target.value || null })}
              options={[
                automatic('agent'),
                ...agents.map((name) => ({ value: name, label: name })),
                ...(agent !== null && !agents.includes(agent)
                  ? [{ value: agent, label: t('taskDetails.gone', { name: agent }) }]
                  : []),
              ]}
            />
          </Field>,
        )}
        {pinned(
          'model',
          <Field label={t('taskDetails.model')}>
            <Select
              className="w-full"
              value={model ?? ''}
              onChange={({ target }) => {
                // The empty value is the automatic option and is stored as null.
                const next = target.value || null
                // An effort that the next model does not offer goes back to null in the same
                // change. With "max" chosen and a model that has only "low" and "high", both model
                // and effort are set. An effort of null fits every model.
                const isKnown = effort === null || levelsOf(next).includes(effort)
                change({ model: next, ...(!isKnown && { effort: null }) })
              }}
              options={[automatic('model'), ...[...models].map(([value, label]) => ({ value, label }))]}
            />
          </Field>,
        )}
        {(levelsOf(model).length > 0 || effort !== null) &&
          pinned(
            'effort',
            <Field label={t('taskDetails.effort')}>
              <EffortSelect
                label={t('taskDetails.effort')}
                levels={levelsOf(model)}
                value={effort ?? undefined}
                onChange={(level) => change({ effort: level ?? null })}
              />
            </Field>,
          )}
        {pinned(
          'attachments',
          <AttachmentsEditor
            place={workerId === undefined ? { folder: folder ?? '' } : { sessionId: workerId }}
            attachments={draft.attachments ?? item.attachments ?? []}
            onChange={(attachments) => change({ attachments })}
          />,
        )}
        <TaskRecord item={item} />
        {error && <InlineError>{error}</InlineError>}
      </form>
      {question}
    </Modal>
  )
}

const commonLevels = ['low', 'medium', 'high', 'xhigh', 'max']
