/*
 * Serves the plans of a project, their reservations and the attempts to carry them out. Deleting,
 * reserving, releasing, handing over, pushing and starting an attempt go through readFreePlan
 * first, so a plan that another account holds is refused before anything is written. Check and
 * write share the transaction of change, so two accounts can't both find a plan free and reserve
 * it. Starting an attempt closes the one still open, which leaves a plan with one open attempt at
 * most.
 */
import { randomUUID } from 'node:crypto'
import {
  AttemptFinishRequest,
  AttemptStartRequest,
  PlanCreationRequest,
  PlanHandOverRequest,
  PlanPushRequest,
  PlanRequest,
  PlanUpdateRequest,
  ProjectRequest,
} from '@loomdesk/ipc/areas/projectRequests'
import { HttpRefusal, type Routes } from '../routing.ts'
import { type MemberRoutes, nameOf } from './memberRoutes.ts'
import { createPlanRecords } from './planRecords.ts'

/** How long a reservation lasts. The application renews it while somebody works on the plan. */
const RESERVATION_MS = 30 * 60 * 1000

/** The plans of projects. While one account has reserved a plan, the others cannot work on it. */
export function planRoutes({ db, now, read, change }: MemberRoutes): Routes {
  const { listPlans, findPlan, readPlan, readFreePlan, setPlan, ...attempts } = createPlanRecords({ db, now })
  const { selectAttempts, findOpenAttempt, endOpenAttempt } = attempts

  return {
    'GET /project/plans': read(ProjectRequest, ({ projectId }) => listPlans(projectId)),

    'POST /project/plan': change('project:refine', PlanCreationRequest, (input) => {
      const { projectId, id = randomUUID(), title, description = '' } = input
      const place = { projectId, planId: id }
      // The caller may choose the id, which makes a repeated call recognizable: the same id with
      // the same title gets the stored plan back, without its description being compared. The same
      // id with another title is a conflict.
      const existing = findPlan(place)
      // The answer to the same call may have been lost.
      if (existing?.title === title) return { plan: existing }
      if (existing) throw new HttpRefusal(409, 'PLAN_EXISTS')
      const time = now()
      // The aggregate gives a row even for a project without plans, whose first plan gets place 0.
      db.prepare(
        `INSERT INTO plans (project_id, id, title, description, created_at, updated_at, order_hint)
         SELECT ?1, ?2, ?3, ?4, ?5, ?5, COALESCE(MAX(order_hint) + 1, 0) FROM plans WHERE project_id = ?1`,
      ).run(projectId, id, title, description, time)
      return { plan: readPlan(place) }
    }),

    'POST /project/plan/update': change('project:refine', PlanUpdateRequest, (input) => {
      // The input lies over the stored plan, so a field that is left out keeps its value.
      const { title, description, phase, flags, prUrl, orderHint } = { ...readPlan(input), ...input }
      // launched is never reset here: once a plan has been in 'desarrollando', it stays 1 even if
      // the phase goes back. The task routes rely on it to choose the phase of a plan that is no
      // longer finished.
      return setPlan(
        input,
        `title = ?, description = ?, phase = ?, launched = launched OR ?, flags = ?, pr_url = ?, order_hint = ?`,
        title,
        description,
        phase,
        Number(phase === 'desarrollando'),
        JSON.stringify(flags),
        prUrl ?? null,
        orderHint,
      )
    }),

    'POST /project/plan/delete': change('project:archive', PlanRequest, (input, account) => {
      readFreePlan(input, account)
      db.prepare('DELETE FROM plans WHERE project_id = ? AND id = ?').run(input.projectId, input.planId)
      return listPlans(input.projectId)
    }),

    'POST /project/plan/reserve': change('project:launch', PlanRequest, (input, account) => {
      readFreePlan(input, account)
      // The holder renews with the same call. The end is counted from now, not added to the old
      // one: reserved at 10:00 it lasts until 10:30, and renewed at 10:20 until 10:50.
      return setPlan(input, 'reserved_by = ?, reserved_until = ?', account.id, now(RESERVATION_MS))
    }),

    'POST /project/plan/release': change('project:launch', PlanRequest, (input, account) => {
      readFreePlan(input, account)
      // Giving up the plan also ends its work, or an attempt would stay open on a plan that nobody
      // holds.
      endOpenAttempt(input, 'stopped')
      return setPlan(input, 'reserved_by = NULL, reserved_until = NULL')
    }),

    'POST /project/plan/hand-over': change('project:launch', PlanHandOverRequest, (input, account) => {
      readFreePlan(input, account)
      endOpenAttempt(input, 'stopped')
      // The summary stays with the plan after the reservation is cleared. An account without a
      // presentable name yields an empty string, which is stored as null.
      return setPlan(
        input,
        'reserved_by = NULL, reserved_until = NULL, handoff_summary = ?, handoff_by = ?, handoff_at = ?',
        input.summary,
        nameOf(account) || null,
        now(),
      )
    }),

    'POST /project/plan/push': change('project:launch', PlanPushRequest, (input, account) => {
      readFreePlan(input, account)
      const { branch, remote, commit } = input
      return setPlan(input, 'branch = ?, remote = ?, last_pushed_commit = ?', branch, remote, commit)
    }),

    'GET /project/plan/attempts': read(PlanRequest, (input) => {
      readPlan(input)
      return { attempts: selectAttempts('project_id = ? AND plan_id = ?', input.projectId, input.planId) }
    }),

    // With the first one the plan is being worked on.
    'POST /project/plan/attempt/start': change('project:launch', AttemptStartRequest, (input, account) => {
      readFreePlan(input, account)
      const { projectId, planId, sessionId } = input
      // A repeated call from the same session gets its open attempt back instead of a second one.
      const open = findOpenAttempt(input)
      if (open?.sessionId === sessionId) return { attempt: open }
      // An attempt whose computer broke down is still open.
      endOpenAttempt(input, 'stopped')
      db.prepare(
        `INSERT INTO plan_attempts (id, project_id, plan_id, session_id, started_by, started_by_name, started_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      ).run(randomUUID(), projectId, planId, sessionId, account.id, nameOf(account), now())
      // Only a plan in 'refinar' moves on; one in 'terminado' keeps its phase although work has
      // started again.
      setPlan(input, `launched = 1, phase = CASE phase WHEN 'refinar' THEN 'desarrollando' ELSE phase END`)
      // Finds the new attempt because the earlier one was closed above; otherwise the older row
      // would come first.
      return { attempt: findOpenAttempt(input) }
    }),

    'POST /project/plan/attempt/finish': change('project:launch', AttemptFinishRequest, (input) => {
      const { projectId, attemptId, outcome } = input
      // An attempt that is already finished isn't touched, so a late or repeated call keeps the
      // first time and outcome and is answered with them.
      db.prepare(
        `UPDATE plan_attempts SET finished_at = ?, outcome = ? WHERE id = ? AND project_id = ? AND finished_at IS NULL`,
      ).run(now(), outcome, attemptId, projectId)
      // Reads without regard to whether the update matched, so only an attempt that isn't in this
      // project leads to the 404.
      const [attempt] = selectAttempts('id = ? AND project_id = ?', attemptId, projectId)
      if (!attempt) throw new HttpRefusal(404, 'NOT_FOUND')
      return { attempt }
    }),
  }
}
