/*
 * Writes the prompt for one step of a workflow: a header with its place, kind, objective and
 * variables, then whatever earlier steps have left. `listSteps` supplies the steps among which the
 * place is found and counted.
 */
import type { WorkflowDefinition, WorkflowStep, WorkflowStepResult, WorkflowVariables } from '@loomdesk/engine-shared'

interface StepPrompt {
  definition: WorkflowDefinition
  /**
   * Only its id is looked up in the definition. Kind and objective are taken from this object.
   */
  step: WorkflowStep
  /** What earlier steps have left. */
  previous: readonly WorkflowStepResult[]
  variables?: WorkflowVariables | undefined
  /** Models answer in the language in which they are asked. */
  language?: 'en' | 'es'
}

/**
 * Both languages need the same keys, since the prompt is built from whichever is chosen.
 */
const texts = {
  en: {
    heading: (name: string, place: string) => `Workflow "${name}" — ${place}.`,
    position: (position: number, count: number) => `step ${position} of ${count}`,
    inGraph: (id: string, count: number) => `step "${id}" of the graph (${count} steps defined)`,
    kind: 'Kind of step',
    objective: 'Objective',
    previous: 'What the earlier steps left',
  },
  es: {
    heading: (name: string, place: string) => `Workflow "${name}" — ${place}.`,
    position: (position: number, count: number) => `paso ${position} de ${count}`,
    inGraph: (id: string, count: number) => `paso "${id}" del grafo (${count} pasos definidos)`,
    kind: 'Tipo de paso',
    objective: 'Objetivo',
    previous: 'Lo que dejaron los pasos anteriores',
  },
}

/** The steps of a workflow, whether a graph orders them or their list. */
export function listSteps({ graph, steps }: WorkflowDefinition): readonly WorkflowStep[] {
  // With a graph, the separate list is ignored. Nodes of other types are dropped and do not count
  // as steps.
  return graph ? graph.nodes.flatMap((node) => (node.type === 'step' ? [node.step] : [])) : steps
}

/** What the agent that does a step gets. */
export function buildStepPrompt({ definition, step, previous, variables = {}, language = 'es' }: StepPrompt): string {
  const text = texts[language]
  const steps = listSteps(definition)
  // A missing step gives -1 + 1 = 0, so 0 stands for "not found" and the first step has position
  // 1.
  const position = steps.findIndex(({ id }) => id === step.id) + 1
  if (position === 0) throw new Error(`workflow_step_missing: ${step.id}`)
  // The order of nodes need not be the order of running, so a graph names the id instead of a
  // position.
  const place = definition.graph ? text.inGraph(step.id, steps.length) : text.position(position, steps.length)
  const header = [
    text.heading(definition.name, place),
    `${text.kind}: ${step.kind}.`,
    `${text.objective}: ${step.objective}`,
    ...Object.entries(variables).map(([name, value]) => `${name}: ${value}`),
  ].join('\n')
  // Without earlier results there is no heading for them either.
  if (previous.length === 0) return header
  const results = previous.map((result) => `### ${result.stepId} (${result.kind})\n${result.text}`)
  return [header, `## ${text.previous}`, ...results].join('\n\n')
}
