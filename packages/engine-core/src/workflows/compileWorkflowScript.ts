/*
 * Reads a script from left to right and makes a straight chain of steps from it. `position` is all
 * that the loop carries along: `take` matches a pattern exactly there and tells where the match
 * ends. The same step objects go into the list and into the nodes of the graph.
 */
import {
  WORKFLOW_STEP_KINDS,
  type WorkflowGraph,
  type WorkflowStep,
  type WorkflowStepKind,
} from '@loomdesk/engine-shared'

const DEFAULT_ITERATIONS = 20
/** `agent("review", "read the diff")`, with its strings as in JSON. They may have several lines, as people type them. */
const AGENT = /agent\s*\(\s*("(?:[^"\\]|\\.)*")\s*,\s*("(?:[^"\\]|\\.)*")\s*\)/suy
/**
 * It matches nothing as well, so skipping blanks cannot fail.
 */
const BLANKS = /\s*/suy

/** Makes steps of a script such as `agent("inspect", "read the diff") | agent("review", "say what is wrong")`. */
export function compileWorkflowScript(source: string): { steps: WorkflowStep[]; graph: WorkflowGraph } {
  const steps: WorkflowStep[] = []
  let position = take(BLANKS, source, 0).end
  if (position === source.length) throw new Error('Workflow script must contain at least one agent')
  while (true) {
    const { groups, end } = take(AGENT, source, position)
    if (!groups) throw new Error(`Expected agent("kind", "objective") at position ${position}`)
    // JSON allows no raw line breaks in a string, so they are escaped before parsing.
    const [kind = '', objective = ''] = groups.map(
      (text) => JSON.parse(text.replaceAll('\n', String.raw`\n`)) as string,
    )
    if (!isStepKind(kind)) throw new Error(`Unknown kind of step "${kind}" at position ${position}`)
    steps.push({ id: `script-step-${steps.length + 1}`, kind, objective, maxIterations: DEFAULT_ITERATIONS })
    position = take(BLANKS, source, end).end
    // After a bar another agent must follow, so a script that ends in `|` is refused on the next
    // round.
    if (source[position] !== '|') break
    position = take(BLANKS, source, position + 1).end
  }
  if (position < source.length) throw new Error(`unexpected trailing input at position ${position}`)
  // Two agents give `script-step-1` with `script-step-2` as its next, and the second has no next
  // and is the only terminal.
  const graph: WorkflowGraph = {
    version: 2,
    entry: 'script-step-1',
    nodes: steps.map((step, index) => ({ type: 'step', id: step.id, step, next: steps[index + 1]?.id })),
    terminals: steps.slice(-1).map(({ id }) => id),
    limits: { maxConcurrency: 1, maxDepth: 8 },
  }
  return { steps, graph }
}

function take(pattern: RegExp, source: string, position: number): { groups?: string[]; end: number } {
  // The patterns are shared and sticky: they match only at `lastIndex`, which a failed match sets
  // back to 0.
  pattern.lastIndex = position
  const match = pattern.exec(source)
  return match ? { groups: match.slice(1), end: pattern.lastIndex } : { end: position }
}

function isStepKind(kind: string): kind is WorkflowStepKind {
  return WORKFLOW_STEP_KINDS.some((known) => known === kind)
}
