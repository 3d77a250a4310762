/*
 * Draws the steps of a workflow as editable lines, while the steps themselves stay with the
 * parent. An edit hands a whole new array to onChange, and the page changes once the parent passes
 * that array back in. Adding and removing first note the id of the line to go on with, and the
 * effect that follows the drawing focuses its textarea. The keys and the buttons share the same
 * add and remove.
 */
import { WORKFLOW_STEP_KINDS, type WorkflowStep, type WorkflowStepKind } from '@loomdesk/engine-shared/browser'
import { Plus, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Icon, IconButton, Select, Textarea } from '../ui/index.ts'
import { createStep } from './workflowFields.ts'

interface StepLinesProps {
  steps: readonly WorkflowStep[]
  /** How often the agent of a new step may ask its model. */
  requestsPerStep?: number
  /**
   * Receives the complete list in its new order, not just the step that changed.
   */
  onChange(steps: readonly WorkflowStep[]): void
}

/** What is to be done, line by line. Enter begins the next one. */
export function StepLines({ steps, requestsPerStep, onChange }: StepLinesProps) {
  const { t } = useTranslation()
  const list = useRef<HTMLOListElement>(null)
  /** The line that the person goes on with once it is drawn. */
  const next = useRef<string>(undefined)
  // Without a dependency list this runs after every render, and the ref is what makes it act only
  // once for each noted id. Were the id not cleared, any later keystroke would pull the focus back
  // to that line.
  useEffect(() => {
    if (next.current === undefined) return
    // The id stands within a quoted selector, where a quote or backslash in it would otherwise
    // break the query.
    list.current?.querySelector<HTMLTextAreaElement>(`[data-step="${CSS.escape(next.current)}"] textarea`)?.focus()
    next.current = undefined
  })

  const change = (id: string, fields: Partial<WorkflowStep>) =>
    onChange(steps.map((step) => (step.id === id ? { ...step, ...fields } : step)))
  const add = (place: number) => {
    const step = createStep(steps, requestsPerStep)
    // Noted before onChange, so that it is there when the render with the new line runs the
    // effect.
    next.current = step.id
    // toSpliced copies, which leaves the parent's array as it was. A place equal to steps.length
    // appends.
    onChange(steps.toSpliced(place, 0, step))
  }
  const remove = (place: number) => {
    next.current = steps[Math.max(0, place - 1)]?.id
    onChange(steps.toSpliced(place, 1))
  }
  const followKeys = (event: KeyboardEvent, place: number) => {
    // The keys that choose among the words of an input method.
    if (event.nativeEvent.isComposing) return
    // Only a line without any character counts as empty. One that holds a space still gets a next
    // line on Enter, and Backspace erases the space.
    const isEmpty = steps[place]?.objective === ''
    if (event.key === 'Enter' && !event.shiftKey) {
      // Also prevented on an empty line, where no step is added, so plain Enter puts no line break
      // into an objective. Shift and Enter does.
      event.preventDefault()
      if (!isEmpty) add(place + 1)
    } else if (event.key === 'Backspace' && isEmpty && steps.length > 1) {
      event.preventDefault()
      remove(place)
    }
  }
  return (
    <div className="flex flex-col gap-2">
      <h3 className="font-medium">{t('workflows.steps')}</h3>
      <ol ref={list} className="flex flex-col gap-2">
        {steps.map(({ id, kind, objective }, place) => (
          <li
            key={id}
            data-step={id}
            className="grid grid-cols-[20px_1fr_auto_auto] items-start gap-x-2 @max-lg:grid-cols-[20px_1fr_auto]"
          >
            <span className="pt-1 text-right text-subtle tabular-nums pointer-coarse:pt-3">{place + 1}</span>
            <Textarea
              aria-label={t('workflows.objective', { position: place + 1 })}
              placeholder={place === 0 ? t('workflows.firstExample') : undefined}
              minRows={1}
              maxRows={12}
              maxLength={8000}
              value={objective}
              onChange={(event) => change(id, { objective: event.target.value })}
              onKeyDown={(event) => followKeys(event, place)}
            />
            <Select
              aria-label={t('workflows.kindOf', { position: place + 1 })}
              options={WORKFLOW_STEP_KINDS.map((value) => ({ value, label: t(`workflows.kinds.${value}`) }))}
              value={kind}
              onChange={(event) => change(id, { kind: event.target.value as WorkflowStepKind })}
              className="border-transparent bg-transparent text-muted @max-lg:col-start-2 @max-lg:row-start-2 @max-lg:justify-self-start"
            />
            <IconButton
              icon={X}
              label={t('workflows.removeStep', { position: place + 1 })}
              disabled={steps.length === 1}
              className="@max-lg:col-start-3 @max-lg:row-start-1"
              onClick={() => remove(place)}
            />
          </li>
        ))}
      </ol>
      <Button variant="ghost" className="ml-5 self-start" onClick={() => add(steps.length)}>
        <Icon icon={Plus} />
        {t('workflows.addStep')}
      </Button>
    </div>
  )
}
