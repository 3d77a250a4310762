/*
 * Serves the tasks of a plan and keeps the phase of the plan in line with them. The changing
 * routes call readFreePlan first, so a plan reserved by another account is refused. Creating and
 * updating both end in saveTask, which writes the whole task and then calls followTasks; deleting
 * calls followTasks itself. Reordering doesn't, since places have no influence on the phase.
 */
import { toFields } from '@loomdesk/engine-shared/db'
import { type ProjectPlanTask, ProjectPlanTaskSchema } from '@loomdesk/ipc/areas/project'
import {
  PlanRequest,
  TaskCreationRequest,
  TaskOrderRequest,
  TaskRequest,
  TaskUpdateRequest,
} from '@loomdesk/ipc/areas/projectRequests'
import { HttpRefusal, type Routes } from '../routing.ts'
import type { MemberRoutes } from './memberRoutes.ts'
import { createPlanRecords, type PlanPlace } from './planRecords.ts'

/** The tasks of plans, which only those can change who can work on the plan. */
export function planTaskRoutes({ db, now, read, change }: MemberRoutes): Routes {
  const { readPlan, readFreePlan, endOpenAttempt } = createPlanRecords({ db, now })

  // The condition is put into the SQL as text and must be fixed; its values are bound after the
  // two ids. The default 'TRUE' keeps the AND valid when no condition is given.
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
    // A plan without tasks gives a null maximum, so its first task gets -1 + 1 = 0.
    return Number(last.get(projectId, planId)?.place ?? -1) + 1
  }

  function saveTask(task: ProjectPlanTask): { task: ProjectPlanTask } {
    const { id, planId, projectId, title, dependsOn, orderHint, status, origin, createdAt } = task
    const updatedAt = now()
    // Inserts a new task or overwrites the one with the same key. created_at is missing from the
    // update on purpose of the conflict case: an existing row keeps the time of its first
    // creation.
    db.prepare(
      `INSERT INTO plan_tasks
       (id, plan_id, project_id, title, depends_on, order_hint, status, origin, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET title = excluded.title, depends_on = excluded.depends_on, status = excluded.status,
       order_hint = excluded.order_hint, origin = excluded.origin, updated_at = excluded.updated_at`,
    ).run(id, planId, projectId, title, JSON.stringify(dependsOn), orderHint, status, origin, createdAt, updatedAt)
    // Must come after the write, because the phase is worked out from the stored statuses.
    followTasks(task)
    return { task: { ...task, updatedAt } }
  }

  /** A plan is finished for as long as all of its tasks are done. */
  function followTasks({ projectId, planId }: PlanPlace): void {
    // Dropped tasks don't count: one done and one dropped task make the plan 'terminado', while a
    // plan with no tasks, or only dropped ones, isn't finished. If a pending task joins a finished
    // plan, the plan returns to 'desarrollando' if it was ever launched, otherwise to 'refinar'.
    // Any other phase stays as it is.
    db.prepare(
      `WITH wanted AS (SELECT status FROM plan_tasks WHERE project_id = ?1 AND plan_id = ?2 AND status <> 'dropped')
       UPDATE plans SET phase = CASE
         WHEN EXISTS (SELECT 1 FROM wanted) AND NOT EXISTS (SELECT 1 FROM wanted WHERE status <> 'done') THEN 'terminado'
         WHEN phase <> 'terminado' THEN phase
         WHEN launched THEN 'desarrollando'
         ELSE 'refinar' END
       WHERE project_id = ?1 AND id = ?2`,
    ).run(projectId, planId)
    // Finished tasks also finish the work on them; without an open attempt this changes nothing.
    if (readPlan({ projectId, planId }).phase === 'terminado') endOpenAttempt({ projectId, planId }, 'done')
  }

  return {
    'GET /project/plan/tasks': read(PlanRequest, (input) => {
      readPlan(input)
      return { tasks: selectTasks(input) }
    }),

    'POST /project/plan/task': change('project:refine', TaskCreationRequest, (input, account) => {
      readFreePlan(input, account)
      const time = now()
      // The order of the spreads decides: defaults first, then a stored task with the same id,
      // then the input. Sending a task again that is already done thus keeps its status, place and
      // creation time unless the input names them.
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
      // Removing a task can finish the plan: of one done and one pending task, deleting the
      // pending one leaves only done ones.
      followTasks(input)
    }),

    'POST /project/plan/tasks/reorder': change('project:refine', TaskOrderRequest, (input, account) => {
      readFreePlan(input, account)
      const move = db.prepare('UPDATE plan_tasks SET order_hint = ? WHERE project_id = ? AND plan_id = ? AND id = ?')
      // Tasks that the caller does not know come last.
      const known = new Set(input.taskIds)
      const others = selectTasks(input).flatMap(({ id }) => (known.has(id) ? [] : [id]))
      // The ids t3, t1 for a plan with t1, t2, t3 give the places t3 = 0, t1 = 1, t2 = 2. The set
      // drops repeated ids, and an id that isn't in the plan updates no row but leaves a gap in
      // the numbers.
      for (const [index, id] of [...known, ...others].entries()) move.run(index, input.projectId, input.planId, id)
      return { tasks: selectTasks(input) }
    }),
  }
}
