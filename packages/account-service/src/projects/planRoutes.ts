import { randomUUID } from 'node:crypto'
import { type SqliteRow, toFields } from '@loomdesk/engine-shared/db'
import {
  type ProjectPlan,
  type ProjectPlanAttempt,
  ProjectPlanAttemptSchema,
  ProjectPlanSchema,
  type ProjectPlanTask,
  ProjectPlanTaskSchema,
} from '@loomdesk/ipc/areas/project'
import {
  AttemptFinishRequest,
  AttemptStartRequest,
  PlanCreationRequest,
  PlanHandOverRequest,
  PlanPushRequest,
  PlanRequest,
  PlanUpdateRequest,
  ProjectRequest,
  TaskCreationRequest,
  TaskOrderRequest,
  TaskRequest,
  TaskUpdateRequest,
} from '@loomdesk/ipc/areas/projectRequests'
import type { Account } from '../accountStore.ts'
import { HttpRefusal, type Routes } from '../routing.ts'
import { type MemberRoutes, nameOf } from './memberRoutes.ts'

interface PlanPlace {
  projectId: string
  planId: string
}

/** Whoever works on a plan renews its reservation. Without them it is free again after half an hour. */
const RESERVATION_MS = 30 * 60 * 1000

/** The plans of projects with their tasks. While one account has reserved a plan, the others cannot work on it. */
export function planRoutes({ db, now, read, change }: MemberRoutes): Routes {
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

  /** For what only one person at a time may do. */
  function readFreePlan(place: PlanPlace, account: Account): ProjectPlan {
    const plan = readPlan(place)
    if (plan.reservedBy && plan.reservedBy !== account.id) throw new HttpRefusal(409, 'PLAN_RESERVED')
    return plan
  }

  /** Changes columns that this file names. */
  function setPlan(
    { projectId, planId }: PlanPlace,
    assignments: string,
    ...values: (string | number | null)[]
  ): { plan: ProjectPlan } {
    db.prepare(`UPDATE plans SET ${assignments}, updated_at = ? WHERE project_id = ? AND id = ?`).run(
      ...values,
      now(),
      projectId,
      planId,
    )
    return { plan: readPlan({ projectId, planId }) }
  }

  function selectTasks({ projectId, planId }: PlanPlace, condition = 'TRUE', ...values: string[]): ProjectPlanTask[] {
    return db
      .prepare(
        `SELECT * FROM plan_tasks
         WHERE project_id = ? AND plan_id = ? AND ${condition} ORDER BY order_hint, rowid`,
      )
      .all(projectId, planId, ...values)
      .map((row) => ProjectPlanTaskSchema.parse({ ...toFields(row), dependsOn: JSON.parse(String(row.depends_on)) }))
  }

  const findTask = (place: PlanPlace, taskId: string) => selectTasks(place, 'id = ?', taskId)[0]

  function findNextPlace({ projectId, planId }: PlanPlace): number {
    const last = db.prepare('SELECT MAX(order_hint) AS place FROM plan_tasks WHERE project_id = ? AND plan_id = ?')
    return Number(last.get(projectId, planId)?.place ?? -1) + 1
  }

  function saveTask(task: ProjectPlanTask): { task: ProjectPlanTask } {
    const { id, planId, projectId, title, dependsOn, orderHint, status, origin, createdAt } = task
    const updatedAt = now()
    db.prepare(
      `INSERT INTO plan_tasks
       (id, plan_id, project_id, title, depends_on, order_hint, status, origin, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET title = excluded.title, depends_on = excluded.depends_on, status = excluded.status,
       order_hint = excluded.order_hint, origin = excluded.origin, updated_at = excluded.updated_at`,
    ).run(id, planId, projectId, title, JSON.stringify(dependsOn), orderHint, status, origin, createdAt, updatedAt)
    followTasks(task)
    return { task: { ...task, updatedAt } }
  }

  /** A plan is finished for as long as all of its tasks are done. */
  function followTasks({ projectId, planId }: PlanPlace): void {
    db.prepare(
      `WITH wanted AS (SELECT status FROM plan_tasks WHERE project_id = ?1 AND plan_id = ?2 AND status <> 'dropped')
       UPDATE plans SET phase = CASE
         WHEN EXISTS (SELECT 1 FROM wanted) AND NOT EXISTS (SELECT 1 FROM wanted WHERE status <> 'done') THEN 'terminado'
         WHEN phase <> 'terminado' THEN phase
         WHEN launched THEN 'desarrollando'
         ELSE 'refinar' END
       WHERE project_id = ?1 AND id = ?2`,
    ).run(projectId, planId)
    if (readPlan({ projectId, planId }).phase === 'terminado') endOpenAttempt({ projectId, planId }, 'done')
  }

  function selectAttempts(condition: string, ...values: string[]): ProjectPlanAttempt[] {
    return db
      .prepare(`SELECT * FROM plan_attempts WHERE ${condition} ORDER BY rowid`)
      .all(...values)
      .map((row) => ProjectPlanAttemptSchema.parse(toFields(row)))
  }

  const findOpenAttempt = ({ projectId, planId }: PlanPlace) =>
    selectAttempts('project_id = ? AND plan_id = ? AND finished_at IS NULL', projectId, planId)[0]

  function endOpenAttempt({ projectId, planId }: PlanPlace, outcome: 'done' | 'stopped'): void {
    db.prepare(
      `UPDATE plan_attempts SET finished_at = ?, outcome = ?
       WHERE project_id = ? AND plan_id = ? AND finished_at IS NULL`,
    ).run(now(), outcome, projectId, planId)
  }

  return {
    'GET /project/plans': read(ProjectRequest, ({ projectId }) => listPlans(projectId)),

    'POST /project/plan': change('project:refine', PlanCreationRequest, (input) => {
      const { projectId, id = randomUUID(), title, description = '' } = input
      const place = { projectId, planId: id }
      const existing = findPlan(place)
      // The answer to the same call may have been lost.
      if (existing?.title === title) return { plan: existing }
      if (existing) throw new HttpRefusal(409, 'PLAN_EXISTS')
      const time = now()
      db.prepare(
        `INSERT INTO plans (project_id, id, title, description, created_at, updated_at, order_hint)
         SELECT ?1, ?2, ?3, ?4, ?5, ?5, COALESCE(MAX(order_hint) + 1, 0) FROM plans WHERE project_id = ?1`,
      ).run(projectId, id, title, description, time)
      return { plan: readPlan(place) }
    }),

    'POST /project/plan/update': change('project:refine', PlanUpdateRequest, (input) => {
      const { title, description, phase, flags, prUrl, orderHint } = { ...readPlan(input), ...input }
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
      return setPlan(input, 'reserved_by = ?, reserved_until = ?', account.id, now(RESERVATION_MS))
    }),

    'POST /project/plan/release': change('project:launch', PlanRequest, (input, account) => {
      readFreePlan(input, account)
      endOpenAttempt(input, 'stopped')
      return setPlan(input, 'reserved_by = NULL, reserved_until = NULL')
    }),

    'POST /project/plan/hand-over': change('project:launch', PlanHandOverRequest, (input, account) => {
      readFreePlan(input, account)
      endOpenAttempt(input, 'stopped')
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

    'GET /project/plan/tasks': read(PlanRequest, (input) => {
      readPlan(input)
      return { tasks: selectTasks(input) }
    }),

    'POST /project/plan/task': change('project:refine', TaskCreationRequest, (input, account) => {
      readFreePlan(input, account)
      const time = now()
      return saveTask({
        dependsOn: [],
        orderHint: findNextPlace(input),
        status: 'pending',
        origin: 'planned',
        createdAt: time,
        updatedAt: time,
        ...findTask(input, input.id),
        ...input,
      })
    }),

    'POST /project/plan/task/update': change('project:refine', TaskUpdateRequest, (input, account) => {
      readFreePlan(input, account)
      const { taskId, ...changes } = input
      const task = findTask(input, taskId)
      if (!task) throw new HttpRefusal(404, 'NOT_FOUND')
      return saveTask({ ...task, ...changes })
    }),

    'POST /project/plan/task/delete': change('project:refine', TaskRequest, (input, account) => {
      readFreePlan(input, account)
      db.prepare('DELETE FROM plan_tasks WHERE project_id = ? AND plan_id = ? AND id = ?').run(
        input.projectId,
        input.planId,
        input.taskId,
      )
      followTasks(input)
    }),

    'POST /project/plan/tasks/reorder': change('project:refine', TaskOrderRequest, (input, account) => {
      readFreePlan(input, account)
      const move = db.prepare('UPDATE plan_tasks SET order_hint = ? WHERE project_id = ? AND plan_id = ? AND id = ?')
      // Those that the caller does not know follow.
      const known = new Set(input.taskIds)
      const others = selectTasks(input).flatMap(({ id }) => (known.has(id) ? [] : [id]))
      for (const [index, id] of [...known, ...others].entries()) move.run(index, input.projectId, input.planId, id)
      return { tasks: selectTasks(input) }
    }),

    'GET /project/plan/attempts': read(PlanRequest, (input) => {
      readPlan(input)
      return { attempts: selectAttempts('project_id = ? AND plan_id = ?', input.projectId, input.planId) }
    }),

    // With the first one the plan is being worked on.
    'POST /project/plan/attempt/start': change('project:launch', AttemptStartRequest, (input, account) => {
      readFreePlan(input, account)
      const { projectId, planId, sessionId } = input
      const open = findOpenAttempt(input)
      if (open?.sessionId === sessionId) return { attempt: open }
      // Nobody could end it when its computer broke down.
      endOpenAttempt(input, 'stopped')
      db.prepare(
        `INSERT INTO plan_attempts (id, project_id, plan_id, session_id, started_by, started_by_name, started_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      ).run(randomUUID(), projectId, planId, sessionId, account.id, nameOf(account), now())
      setPlan(input, `launched = 1, phase = CASE phase WHEN 'refinar' THEN 'desarrollando' ELSE phase END`)
      return { attempt: findOpenAttempt(input) }
    }),

    'POST /project/plan/attempt/finish': change('project:launch', AttemptFinishRequest, (input) => {
      const { projectId, attemptId, outcome } = input
      db.prepare(
        `UPDATE plan_attempts SET finished_at = ?, outcome = ? WHERE id = ? AND project_id = ? AND finished_at IS NULL`,
      ).run(now(), outcome, attemptId, projectId)
      const [attempt] = selectAttempts('id = ? AND project_id = ?', attemptId, projectId)
      if (!attempt) throw new HttpRefusal(404, 'NOT_FOUND')
      return { attempt }
    }),
  }
}

/** A reservation that is over has no holder. */
function toPlan({ name, last_name: lastName, email, ...row }: SqliteRow): ProjectPlan {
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
