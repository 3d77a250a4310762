/*
 * Edits one workflow as a draft of plain fields and saves it as a whole. The fields are read from
 * the row once; from then on the page shows what the draft holds and writes each edit back to it.
 * While the graph text can be read as a graph, the page offers the objectives of its step nodes,
 * otherwise the list of steps. Saving checks the fields, sends them, publishes the answer to the
 * library, ends the draft and goes back.
 */
import type { WorkflowRow } from '@loomdesk/ipc/areas/workflow'
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useDraft } from '../../store/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { EditorPage } from '../ui/EditorPage.tsx'
import { Button, Field, Icon, Input, Textarea } from '../ui/index.ts'
import { library } from './sessionRuns.ts'
import { StepLines } from './StepLines.tsx'
import {
  isUnfinished,
  listStepNodes,
  prependWorkflowStep,
  readFields,
  readGraph,
  toInput,
  writeGraph,
} from './workflowFields.ts'

interface WorkflowEditorProps {
  /** The version from which the next one is made. Missing for a new workflow. */
  row?: WorkflowRow | undefined
  /**
   * Called once the draft has ended, both after a save and when the person leaves without one.
   */
  onBack(): void
}

/** Where people write what is to be done, and in which order. */
export function WorkflowEditor({ row, onBack }: WorkflowEditorProps) {
  const { t } = useTranslation()
  // The initialiser runs on the first render only, so this stays the state from which isChanged is
  // judged, whatever the person types.
  const [read] = useState(() => readFields(row))
  // The version is part of the key, so what was begun on version 2 does not turn up in version 3.
  // New workflows share a single key.
  const draft = useDraft(row ? `workflow ${row.id} ${row.version}` : 'new workflow', read, { isKept: true })
  const [isAdvanced, setAdvanced] = useState(false)
  const [problem, setProblem] = useState<'graph' | 'name' | 'steps'>()
  // Any edit takes the shown problem away until the next save. The part is laid over what the
  // draft holds at that moment, not over the fields of the render in which the handler was made.
  const change = (part: Partial<typeof fields>) => {
    setProblem(undefined)
    draft.write({ ...draft.read(), ...part })
  }
  const fields = draft.value
  const { name, steps, graph: graphText, script } = fields
  // The text is the only place where the graph is kept. It is read again on each render, so a text
  // that is broken while someone types brings the step lines back until it can be read again.
  const graph = readGraph(graphText)

  const leave = () => {
    draft.end()
    onBack()
  }
  // The order is the precedence of the three ways to describe the work: a script makes graph and
  // steps irrelevant, and a graph does the same for the steps. With a script filled in, even an
  // unreadable graph is no problem. Among the steps, one with an objective is enough.
  const findProblem = () => {
    if (name.trim() === '') return 'name'
    if (script.trim() !== '') return undefined
    if (graphText.trim() !== '') return graph ? undefined : 'graph'
    return steps.every(({ objective }) => objective.trim() === '') ? 'steps' : undefined
  }
  const save = async () => {
    const found = findProblem()
    setProblem(found)
    // The message about the graph stands in the advanced part, which may be folded.
    if (found === 'graph') setAdvanced(true)
    if (found) return
    // If the call fails, leave is not reached, and the draft remains for another attempt.
    library.publish(await invoke('workflow:save', toInput(fields, row)))
    leave()
  }
  return (
    <EditorPage
      title={row?.name ?? t('workflows.add')}
      back={t('workflows.title')}
      isChanged={JSON.stringify(fields) !== JSON.stringify(read)}
      isIncomplete={isUnfinished(fields)}
      onSave={save}
      onBack={leave}
    >
      <Field label={t('workflows.name')} error={problem === 'name' && t('workflows.nameMissing')}>
        <Input
          data-autofocus={row ? undefined : ''}
          maxLength={100}
          value={name}
          onChange={(event) => change({ name: event.target.value })}
        />
      </Field>
      {graph ? (
        <div className="flex flex-col gap-3">
          {listStepNodes(graph).map(({ id, step }) => (
            <Field key={id} label={t('workflows.objectiveOf', { id })}>
              <Textarea
                minRows={1}
                maxRows={12}
                value={step.objective}
                onChange={({ target: { value: objective } }) => {
                  // Replaces the objective of this one step node. Other nodes, and whatever else
                  // the graph holds, are carried over as they are.
                  const nodes = graph.nodes.map((node) =>
                    node.type === 'step' && node.id === id ? { ...node, step: { ...node.step, objective } } : node,
                  )
                  // Written back as text, so the next render shows the same objective here and in
                  // the advanced field.
                  change({ graph: writeGraph({ ...graph, nodes }) })
                }}
              />
            </Field>
          ))}
          <Button
            variant="ghost"
            className="-ml-2 self-start"
            onClick={() => change({ graph: writeGraph(prependWorkflowStep(graph)) })}
          >
            <Icon icon={Plus} />
            {t('workflows.addFirst')}
          </Button>
        </div>
      ) : (
        <StepLines steps={steps} onChange={(changed) => change({ steps: changed })} />
      )}
      {problem === 'steps' && <p className="text-error">{t('workflows.stepsMissing')}</p>}
      <div className="flex flex-col gap-3">
        <DisclosureButton isOpen={isAdvanced} onClick={() => setAdvanced(!isAdvanced)}>
          {t('workflows.advanced')}
        </DisclosureButton>
        {isAdvanced && (
          <>
            <Field
              label={t('workflows.graph')}
              hint={graph ? graph.nodes.map(({ id, type }) => `${id} · ${type}`).join(', ') : t('workflows.graphHint')}
              error={problem === 'graph' && t('workflows.graphInvalid')}
            >
              <Textarea
                minRows={3}
                maxRows={24}
                spellCheck={false}
                className="font-mono text-code"
                value={graphText}
                onChange={(event) => change({ graph: event.target.value })}
              />
            </Field>
            <Field label={t('workflows.script')} hint={t('workflows.scriptHint')}>
              <Textarea
                minRows={2}
                maxRows={12}
                spellCheck={false}
                placeholder='agent("inspect", "…") | agent("review", "…")'
                className="font-mono text-code"
                value={script}
                onChange={(event) => change({ script: event.target.value })}
              />
            </Field>
          </>
        )}
      </div>
    </EditorPage>
  )
}
