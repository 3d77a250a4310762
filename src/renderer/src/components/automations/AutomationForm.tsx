/*
 * Lets a person edit one automation: its name and description, when it runs, what is asked of the
 * agent, its tools and, once it exists, its model. Nothing typed is held here: each control shows
 * a value from fields and reports a change through onChange, and the owner passes the result back
 * in. AutomationForm lays the controls out and hands its props whole to When, which switches
 * between a time in words and a kind of event, and to ToolChoice. Problems come in as props and
 * show beside what they concern.
 */
import type { AutomationEventType } from '@loomdesk/ipc/areas/scheduler'
import { Sparkles } from 'lucide-react'
import { useId } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { readableToolName } from '../../contributions/toolPresenter.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { ModelSelect } from '../profiles/ModelSelect.tsx'
import { useHelperModel } from '../profiles/useHelperModel.ts'
import { Button, Checkbox, Field, Icon, InlineError, Input, SegmentedControl, Select, Textarea } from '../ui/index.ts'
import { StepLines } from '../workflows/StepLines.tsx'
import { type AutomationFields, type AutomationProblem, TOOL_CHOICES } from './automationFields.ts'
import { nameEvent } from './automationLook.ts'
import { eventTypes } from './automationStore.ts'

/** Why a time in words could not be read. */
export type WhenProblem = { reason: 'model' } | { reason: 'text'; detail: string }

interface AutomationFormProps {
  fields: AutomationFields
  isNew: boolean
  /** A model works on what stands here. */
  isLocked: boolean
  problem: AutomationProblem | undefined
  /**
   * Shows only while the automation goes by time, and gives way to problem when that is 'when', as
   * the field has room for one error.
   */
  whenProblem: WhenProblem | undefined
  rewriteError: string | undefined
  /**
   * Gets just the fields that change, so the owner must merge them into the rest. A changed list
   * of tools or tasks comes whole, not as a difference.
   */
  onChange(part: Partial<AutomationFields>): void
  /** Absent for a new one. */
  onRewriteTasks: (() => void) | undefined
}

/** The fields of an automation, each in the person's own words. */
export function AutomationForm(props: AutomationFormProps) {
  const { fields, isNew, isLocked, problem, rewriteError, onChange, onRewriteTasks } = props
  const { t } = useTranslation()
  const { name, description, prompt, tasks, model } = fields
  // A disabled fieldset disables the native controls inside it, so isLocked need not go to each of
  // them. While tasks is empty the prompt is edited as one text; from the first task on, the steps
  // take its place and a missing prompt is reported below them.
  return (
    <fieldset disabled={isLocked} className="flex min-w-0 flex-col gap-4">
      <legend className="sr-only">{t('automations.edit')}</legend>
      <Field label={t('automations.name')} error={problem === 'name' && t('automations.nameMissing')}>
        <Input
          data-autofocus={isNew ? '' : undefined}
          maxLength={200}
          value={name}
          onChange={({ target }) => onChange({ name: target.value })}
        />
      </Field>
      <Field label={t('automations.description')}>
        <Input value={description} onChange={({ target }) => onChange({ description: target.value })} />
      </Field>
      <When {...props} />
      {tasks.length === 0 ? (
        <Field label={t('automations.prompt')} error={problem === 'prompt' && t('automations.promptMissing')}>
          <Textarea
            minRows={5}
            maxRows={24}
            value={prompt}
            onChange={({ target }) => onChange({ prompt: target.value })}
          />
        </Field>
      ) : (
        <div className="flex flex-col gap-2">
          <StepLines
            steps={tasks}
            requestsPerStep={TASK_REQUESTS}
            onChange={(changed) => onChange({ tasks: changed })}
          />
          {problem === 'prompt' && <p className="text-error">{t('automations.promptMissing')}</p>}
          {onRewriteTasks && (
            <Button variant="ghost" className="-ml-2 self-start" onClick={onRewriteTasks}>
              <Icon icon={Sparkles} />
              {t('automations.tasks.rewrite')}
            </Button>
          )}
          {rewriteError !== undefined && (
            <InlineError>
              <p className="font-medium">{t('automations.tasks.notRewritten')}</p>
              <p className="text-secondary text-muted">{rewriteError}</p>
            </InlineError>
          )}
        </div>
      )}
      <ToolChoice {...props} />
      {!isNew && (
        <div className="flex flex-wrap items-center gap-2">
          <span className="font-medium">{t('automations.model')}</span>
          <ModelSelect
            label={t('automations.model')}
            model={model.modelId === '' ? undefined : model}
            others={[
              {
                label: t('automations.ownModel'),
                isCurrent: model.modelId === '',
                // Two empty ids mean that no model is picked for this automation. The empty
                // modelId marks this entry as current and leaves ModelSelect without a model.
                onPick: () => onChange({ model: { providerId: '', modelId: '' } }),
              },
            ]}
            onPick={({ providerId, modelId }) => onChange({ model: { providerId, modelId } })}
          />
        </div>
      )}
    </fieldset>
  )
}

/**
 * Stands below its use, which works because it is read when the form renders, after the module has
 * run to its end.
 */
const TASK_REQUESTS = 5

function When({ fields, problem, whenProblem, onChange }: AutomationFormProps) {
  const { t } = useTranslation()
  const { scheduleText, eventType } = fields
  // Until the kinds of event are loaded the list is empty, and an automation that goes by time
  // then shows no choice of trigger.
  const { value: known = [] } = useStore(eventTypes)
  const events = withChosen(known, eventType)
  // An empty eventType means by time. Picking 'event' takes the first kind on offer; events[0]
  // exists there because the control renders only when the list has entries. Going back to time
  // clears eventType alone and leaves scheduleText as it was. The errors stand in order of rank: a
  // missing time comes before what whenProblem says.
  return (
    <>
      {events.length > 0 && (
        <SegmentedControl
          label={t('automations.trigger')}
          options={[
            { value: 'time', label: t('automations.byTime') },
            { value: 'event', label: t('automations.onEvent') },
          ]}
          value={eventType === '' ? 'time' : 'event'}
          onValueChange={(kind) => onChange({ eventType: kind === 'time' ? '' : events[0]!.eventType })}
          className="self-start"
        />
      )}
      {eventType === '' ? (
        <Field
          label={t('automations.when')}
          hint={t('automations.whenHint')}
          error={
            (problem === 'when' && t('automations.whenMissing')) ||
            (whenProblem?.reason === 'model' && <ModelAdvice />) ||
            (whenProblem?.reason === 'text' &&
              `${t('automations.notUnderstood')}. ${t('automations.notUnderstoodHint')} (${whenProblem.detail})`)
          }
        >
          <Textarea
            minRows={2}
            maxRows={8}
            maxLength={2000}
            value={scheduleText}
            onChange={({ target }) => onChange({ scheduleText: target.value })}
          />
        </Field>
      ) : (
        <Field
          label={t('automations.eventType')}
          hint={events.find((event) => event.eventType === eventType)?.description}
        >
          <Select
            options={events.map((event) => ({ value: event.eventType, label: nameEvent(event.eventType) }))}
            value={eventType}
            onChange={({ target }) => onChange({ eventType: target.value })}
            className="self-start"
          />
        </Field>
      )}
    </>
  )
}

/** Adds the chosen kind of event when nothing reports it any more, so that it stays until the person chooses another. */
function withChosen(known: readonly AutomationEventType[], eventType: string): readonly AutomationEventType[] {
  // Returns the list itself when nothing has to be added. With known kinds a and b, a choice of b
  // gives the same two, and a choice of c gives a, b and c.
  if (eventType === '' || known.some((event) => event.eventType === eventType)) return known
  return [...known, { eventType, source: '', description: '' }]
}

/** A time in words needs a model that reads it. */
function ModelAdvice() {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  const { isConfigured } = useHelperModel()
  return (
    <>
      {isConfigured ? t('automations.silentModel') : `${t('automations.noModel')}. ${t('automations.noModelHint')}`}{' '}
      <button
        type="button"
        className="focus-ring rounded-control text-accent underline"
        onClick={() => openView('settings', { section: 'profiles' })}
      >
        {t('automations.chooseModel')}
      </button>
    </>
  )
}

function ToolChoice({ fields: { tools }, problem, onChange }: AutomationFormProps) {
  const { t } = useTranslation()
  const hintId = useId()
  // Tools that the automation has but the fixed choices lack. They get a row as well, so that they
  // can be seen and taken away. As they are drawn from tools, such a row goes once it is
  // unchecked.
  const others = tools.filter((tool) => !TOOL_CHOICES.some((choice) => choice === tool))
  const labels = [
    ...TOOL_CHOICES.map((tool) => [tool, t(`automations.tools.${tool}`)] as const),
    ...others.map((tool) => [tool, readableToolName(tool)] as const),
  ]
  // A change sends a new array and leaves the given one alone: from a and b, checking c sends a,
  // b, c, and unchecking a sends b. The id from useId ties the hint below to the run_commands box
  // and stays distinct if two forms are on the page.
  return (
    <fieldset className="flex min-w-0 flex-col">
      <legend className="mb-1.5 font-medium">{t('automations.toolsTitle')}</legend>
      {labels.map(([tool, label]) => (
        <Checkbox
          key={tool}
          checked={tools.includes(tool)}
          aria-describedby={tool === 'run_commands' ? hintId : undefined}
          onCheckedChange={(isChosen) =>
            onChange({ tools: isChosen ? [...tools, tool] : tools.filter((other) => other !== tool) })
          }
        >
          {label}
        </Checkbox>
      ))}
      <p id={hintId} className="ml-6 text-secondary text-pretty text-muted">
        {t('automations.commandsHint')}
      </p>
      {problem === 'tools' && (
        <p role="alert" className="text-error">
          {t('automations.toolsMissing')}
        </p>
      )}
    </fieldset>
  )
}
