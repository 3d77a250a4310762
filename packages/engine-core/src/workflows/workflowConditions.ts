import type { WorkflowStepResult } from '@loomdesk/engine-shared'

/** Whether a condition holds for what the steps have left so far. */
export function meetsCondition(condition: string, results: readonly WorkflowStepResult[]): boolean {
  const { form, stepId, text } = readCondition(condition)
  if (form === 'always') return true
  if (form === 'has-results') return results.length > 0
  const result = stepId === undefined ? results.at(-1) : results.find((one) => one.stepId === stepId)
  return result?.text.includes(text) ?? false
}

interface Condition {
  form: 'always' | 'has-results' | 'contains'
  /** Whose words count. Without it, those of the last step. */
  stepId?: string | undefined
  text: string
}

/** Throws for anything else than a condition. */
export function readCondition(condition: string): Condition {
  const trimmed = condition.trim()
  if (trimmed === 'always' || trimmed === 'has-results') return { form: trimmed, text: '' }
  const { stepId, text } = /^(?:step:(?<stepId>[^:]+):)?contains:(?<text>.+)$/su.exec(trimmed)?.groups ?? {}
  if (text !== undefined) return { form: 'contains', stepId, text }
  throw new Error(
    `Condición de workflow no permitida: "${condition}". Usa always, has-results, contains:<texto> o step:<id>:contains:<texto>.`,
  )
}
