/*
 * Reads and writes the rows of plans and their attempts for the route modules, which get the
 * functions from createPlanRecords. Plans are read through selectPlans and toPlan, which work out
 * at that moment whether a reservation still holds; nothing has to clear an expired one. Writers
 * call readFreePlan where a reservation of another account must stop them, then setPlan, which
 * answers with the plan as stored.
 */
import { type SqliteRow, toFields } from '@loomdesk/engine-shared/db'
import {
  type ProjectPlan,
  type ProjectPlanAttempt,
  ProjectPlanAttemptSchema,
  ProjectPlanSchema,
} from '@loomdesk/ipc/areas/project'
import type { Account } from '../accountStore.ts'
import { HttpRefusal } from '../routing.ts'
import { type MemberRoutes, nameOf } from './memberRoutes.ts'

export interface PlanPlace {
  projectId: string
  planId: string
}

/** The plans of projects, with the attempts to carry them out. */
export function createPlanRecords({ db, now }: Pick<MemberRoutes, 'db' | 'now'>) {
  // The condition becomes part of the SQL, so it must be fixed text, with outside input passed in
  // values. The present time is bound first because its placeholder stands before WHERE. Tasks
  // with a status other than the four named, such as 'dropped', appear in no count.
  function selectPlans(condition: string, ...values: string[]): ProjectPlan[] {
    return db
      .prepare(
        `SELECT plans.*, name, last_name, email, (
           SELECT json_object(
             'pending', COUNT(*) FILTER (WHERE status = 'pending'),
             'in_progress', COUNT(*) FILTER (WHERE status = 'in_progress'),
             'blocked', COUNT(*) FILTER (WHERE status = 'blocked'),
             'done', COUNT(*) FILTER (WHERE status = 'done')
           ) FROM plan_tasks WHERE plan_tasks.project_id = plans.project_id AND plan_id = plans.id
         ) AS task_counts
         FROM plans LEFT JOIN accounts ON accounts.id = reserved_by AND reserved_until > ? WHERE ${condition}
         ORDER BY order_hint, plans.rowid`,
      )
      .all(now(), ...values)
      .map(toPlan)
  }

  const listPlans = (projectId: string) => ({ plans: selectPlans('project_id = ?', projectId) })

  const findPlan = ({ projectId, planId }: PlanPlace) =>
    selectPlans('project_id = ? AND plans.id = ?', projectId, planId)[0]

  function readPlan(place: PlanPlace): ProjectPlan {
    const plan = findPlan(place)
    if (!plan) throw new HttpRefusal(404, 'NOT_FOUND')
    return plan
  }

  /** Reads a plan that the account is about to change. Refuses while another account has reserved it. */
  function readFreePlan(place: PlanPlace, account: Account): ProjectPlan {
    const plan = readPlan(place)
    // An expired reservation arrives here as null and blocks nobody, and the holder passes as
    // well.
    if (plan.reservedBy && plan.reservedBy !== account.id) throw new HttpRefusal(409, 'PLAN_RESERVED')
    return plan
  }

  /** Changes columns that this file names. */
  function setPlan(
    { projectId, planId }: PlanPlace,
    assignments: string,
    ...values: (string | number | null)[]
  ): { plan: ProjectPlan } {
    // The values must match the placeholders in assignments in number and order, as the time and
    // the ids are bound after them. If there is no such plan, nothing is updated and readPlan
    // refuses with 404.
    db.prepare(`UPDATE plans SET ${assignments}, updated_at = ? WHERE project_id = ? AND id = ?`).run(
      ...values,
      now(),
      projectId,
      planId,
    )
    return { plan: readPlan({ projectId, planId }) }
  }

  function selectAttempts(condition: string, ...values: string[]): ProjectPlanAttempt[] {
    return db
      .prepare(`SELECT * FROM plan_attempts WHERE ${condition} ORDER BY rowid`)
      .all(...values)
      .map((row) => ProjectPlanAttemptSchema.parse(toFields(row)))
  }

  const findOpenAttempt = ({ projectId, planId }: PlanPlace) =>
    selectAttempts('project_id = ? AND plan_id = ? AND finished_at IS NULL', projectId, planId)[0]

  // Does nothing when no attempt is open, so callers needn't look first. Finished attempts keep
  // their outcome.
  function endOpenAttempt({ projectId, planId }: PlanPlace, outcome: 'done' | 'stopped'): void {
    db.prepare(
      `UPDATE plan_attempts SET finished_at = ?, outcome = ?
       WHERE project_id = ? AND plan_id = ? AND finished_at IS NULL`,
    ).run(now(), outcome, projectId, planId)
  }

  return { listPlans, findPlan, readPlan, readFreePlan, setPlan, selectAttempts, findOpenAttempt, endOpenAttempt }
}

/** A reservation that is over has no holder. */
function toPlan({ name, last_name: lastName, email, ...row }: SqliteRow): ProjectPlan {
  // The join finds an account only while reserved_until lies after the present time. For a
  // reservation until 10:30, a read at 10:30 or later gets a null email, and the holder, name and
  // end are all reported as null although the columns are still filled.
  const isReserved = email !== null
  return ProjectPlanSchema.parse({
    ...toFields(row),
    flags: JSON.parse(String(row.flags)),
    taskCounts: JSON.parse(String(row.task_counts)),
    reservedBy: isReserved ? row.reserved_by : null,
    reservedByName: isReserved
      ? nameOf({ name: String(name), lastName: String(lastName), email: String(email) })
      : null,
    reservedUntil: isReserved ? row.reserved_until : null,
  })
}
