/*
 * Puts a question to a judge passed in by the caller and lets its answer through only after
 * checking it against the evidence. The judge may answer directly or with a promise, and both ways
 * end in the same check. Any fault throws or rejects, so a caller never gets a partly valid
 * verdict.
 */
import type { PlanGoal } from '@loomdesk/ipc/areas/plan'
import { z } from 'zod'

const Verdict = z.object({
  verdict: z.enum(['met', 'not_met', 'impossible']),
  reason: z.string(),
  evidenceIds: z.array(z.string()),
}) satisfies z.ZodType<Partial<PlanGoal>>
export type GoalVerdict = z.infer<typeof Verdict>

interface GoalQuestion {
  condition: string
  /** All that the judge may cite. Each id stands there once. */
  evidence: readonly { id: string }[]
}

/** Asks a judge whether a goal is reached, and fails for an answer that does not follow from the evidence. */
export function evaluatePlanGoal<Question extends GoalQuestion>(
  question: Question,
  judge: (question: Question) => Promise<unknown>,
): Promise<GoalVerdict>
/**
 * A judge that answers directly gives a direct result, which judgeGoal relies on to stay
 * synchronous.
 */
export function evaluatePlanGoal<Question extends GoalQuestion>(
  question: Question,
  judge: (question: Question) => unknown,
): GoalVerdict
export function evaluatePlanGoal(
  question: GoalQuestion,
  judge: (question: GoalQuestion) => unknown,
): GoalVerdict | Promise<GoalVerdict> {
  // This throws directly even when the judge is asynchronous, since no promise exists yet.
  if (question.condition.trim() === '') throw new Error('plan goal evaluation requires a non-empty condition')
  const answer = judge(question)
  return answer instanceof Promise
    ? answer.then((verdict) => checkVerdict(verdict, question))
    : checkVerdict(answer, question)
}

function checkVerdict(answer: unknown, { evidence }: GoalQuestion): GoalVerdict {
  // The answer can be anything, even undefined, so its shape is checked before any field is read.
  const { data } = Verdict.safeParse(answer)
  if (!data) throw new Error('plan goal evaluator returned an invalid verdict')
  const { verdict, evidenceIds } = data
  const reason = data.reason.trim()
  if (reason === '') throw new Error('plan goal evaluator returned an empty reason')
  // A set drops repeats: two equal ids leave a size of 1, less than 2. An empty list passes, as a
  // verdict may cite nothing.
  if (new Set(evidenceIds).size < evidenceIds.length) {
    throw new Error('plan goal evaluator returned duplicate evidence ids')
  }
  const unknown = evidenceIds.find((id) => evidence.every((entry) => entry.id !== id))
  if (unknown !== undefined) throw new Error(`plan goal evaluator cited unknown evidence "${unknown}"`)
  return { verdict, reason, evidenceIds }
}
