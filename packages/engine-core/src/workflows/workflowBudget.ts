import type { WorkflowDefinition, WorkflowStep } from '@loomdesk/engine-shared'

/** What a run may use. A missing figure is no limit. */
export interface WorkflowCaps {
  units?: number
  tokens?: number
  costUsd?: number
}

export type WorkflowSpend = Required<WorkflowCaps>

/** What a step says that it has used. */
export interface StepOutput {
  text: string
  unitsUsed?: number | undefined
  tokensUsed?: number | undefined
  costUsd?: number | undefined
}

const UNITS_PER_STEP = 1

/** Who starts a run can only lower what the workflow allows. */
export function readCaps({ budget }: WorkflowDefinition, maxUnitsPerRun = Infinity): WorkflowCaps {
  const units = Math.min(budget.maxUnitsPerRun ?? Infinity, maxUnitsPerRun)
  return {
    ...(Number.isFinite(units) && { units }),
    ...(budget.maxTokensPerRun !== undefined && { tokens: budget.maxTokensPerRun }),
    ...(budget.maxCostUsdPerRun !== undefined && { costUsd: budget.maxCostUsdPerRun }),
  }
}

/** Fails for a figure that is missing under a limit: one that cannot be measured is none. */
export function readSpend(
  { name }: Pick<WorkflowDefinition, 'name'>,
  { id }: Pick<WorkflowStep, 'id'>,
  output: StepOutput,
  caps: WorkflowCaps,
): WorkflowSpend {
  const read = (value: number | undefined, cap: number | undefined, label: string) => {
    if (value === undefined && cap === undefined) return 0
    if (value === undefined) {
      throw new Error(
        `El paso "${id}" no ha dicho cuántos ${label} ha gastado, y el workflow "${name}" tiene un tope de ${label} por ejecución. Un tope que no se puede medir no es un tope.`,
      )
    }
    if (!Number.isFinite(value) || value < 0) {
      throw new Error(`El paso "${id}" dice haber gastado ${value} ${label}, que no es una cantidad.`)
    }
    return value
  }
  return {
    units: read(output.unitsUsed ?? UNITS_PER_STEP, caps.units, 'pasos'),
    tokens: read(output.tokensUsed, caps.tokens, 'tokens'),
    costUsd: read(output.costUsd, caps.costUsd, 'dólares'),
  }
}

export function isUsedUp(spend: WorkflowSpend, caps: WorkflowCaps): boolean {
  const { units = Infinity, tokens = Infinity, costUsd = Infinity } = caps
  return spend.units >= units || spend.tokens >= tokens || spend.costUsd >= costUsd
}
