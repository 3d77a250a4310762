/*
 * Puts the automations together and offers them as IPC channels, a session module and functions to
 * start, stop and diagnose them. The runtime gives access to the service, which SchedulerControl
 * and RunFiles reach through a getService function. Runtime and control refer to each other: the
 * runtime notifies through the control, and the control has the runtime sync its events when
 * schedules change. Most channels pass their input straight on, while descriptions and tasks are
 * worked out with a helper model.
 */
import { type DiagnosticStage, findRootSession } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { type SchedulerHealth, schedulerChannels } from '@loomdesk/ipc/areas/scheduler'
import { language } from '@loomdesk/ipc/areas/system'
import { serve } from '../ipc/index.ts'
import type { World } from '../world/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import type { openWorkflows } from '../workflows/index.ts'
import { reprocessTasks } from './automationAuthoring.ts'
import { AutomationTasks } from './automationTasks.ts'
import { type AskModel, describeSchedule } from './describeSchedule.ts'
import { RunFiles } from './runFiles.ts'
import { SchedulerControl } from './schedulerControl.ts'
import { SchedulerRuntime } from './schedulerRuntime.ts'
import { createSchedulerTools } from './schedulerTools.ts'
import type { TargetNeeds } from './schedulerTargets.ts'

interface Needs extends World, TargetNeeds {
  workflows: Pick<ReturnType<typeof openWorkflows>, 'runner' | 'store'>
}

/** Opens the automations: agents that work by the clock or on events. */
export function openScheduler({ workflows, ...needs }: Needs) {
  const { askHelper, config, dataDir, now, sessions } = needs
  const specs = { dataDir }
  // A function, so that each use reads the current setting. Falls back to 'es' when the config
  // gives none.
  const getLocale = () => config.get(language) ?? 'es'
  // `control` is declared only below. This works because the arrow function looks it up when
  // called; a notification from within the SchedulerRuntime constructor would throw a
  // ReferenceError.
  const runtime = new SchedulerRuntime({ ...needs, workflows, specs, notify: (payload) => control.notify(payload) })
  const control = new SchedulerControl({
    ...needs,
    getService: () => runtime.getService(),
    specs,
    getLocale,
    tasks: new AutomationTasks({ workflows: workflows.store, now }),
    // Reads the steps of exactly the given version, and gives undefined if the store returns
    // nothing for it.
    readTasks: ({ workflowId, version }) => workflows.store.get(workflowId, version)?.steps,
    onSchedulesChanged: () => runtime.events.sync(),
  })
  const keepConversation = (sessionId: string) => runtime.keepConversation(sessionId)
  const files = new RunFiles({
    ...needs,
    getService: () => runtime.getService(),
    onPersonChange: keepConversation,
  })
  /** Has the person's helper model answer, else that of the session, or of a new one. */
  const askFor =
    (sessionId?: string, signal?: AbortSignal): AskModel =>
    async (question) => {
      // The root session is used for both the choice of model and the charge, so a question asked
      // from a session below it counts towards the root.
      const session = sessionId === undefined ? undefined : sessions.store.requireRecord(findRootSession(sessionId))
      const { providerId = '', modelId = '' } = session ?? sessions.creation.getDefaultModel() ?? {}
      // The `signal` key is added only when there is one, so askHelper does not receive it as an
      // explicit undefined.
      const { text, use } = await askHelper({ ...question, providerId, modelId, ...(signal && { signal }) })
      // Comes after the answer, since the use is known only then. A question that fails throws
      // before this line and is not charged here, and without a session there is nobody to charge.
      if (session) await sessions.changes.charge(session.id, use)
      return text
    }
  // Bound to no session: questions from the channels go to the default model and are charged to
  // none.
  const ask = askFor()
  const sessionModule: SessionModule = {
    ...runtime.sessionModule,
    // Stands after the spread, so it replaces any `tools` of the runtime's module. The tools get
    // askFor itself and can thus name a session and a signal for each question.
    tools: () => createSchedulerTools({ control, sessions, askFor, getLocale, now }),
  }
  return {
    control,
    sessionModule,
    keepConversation,
    channels: serve(schedulerChannels, {
      'scheduler:list': (input) => control.list(input),
      'scheduler:inspect': ({ scheduleId }) => control.inspect(scheduleId),
      'scheduler:health': () => runtime.readHealth(),
      'scheduler:executions': (input) => control.executions(input),
      'scheduler:stats': ({ scheduleId }) => control.stats(scheduleId),
      'scheduler:report': (input) => control.report(input),
      'scheduler:eventLog': (input) => control.eventLog(input),
      'scheduler:deliverables': (run) => files.listDeliverables(run),
      'scheduler:openDeliverable': (file) => files.openDeliverable(file),
      'scheduler:updateFinding': (finding) => files.updateFinding(finding),
      'scheduler:eventTypes': () => control.eventTypes(),
      'scheduler:rotateWebhookSecret'() {
        throw localizedError('Automations cannot be started from outside yet.', 'automationFailures.no-webhooks')
      },
      'scheduler:describe': (input) => describeSchedule(input, { ask, now }),
      async 'scheduler:reprocessTasks'({ scheduleId, tasks }) {
        // Name and description are taken out because they go on as `wish`: the description, or the
        // name when that is empty. The current tasks are those the caller sent, and the new ones
        // are returned without being saved here.
        const { name, description, ...automation } = control.require(scheduleId)
        const request = { ...automation, wish: description || name, locale: getLocale(), currentTasks: tasks }
        return { tasks: await reprocessTasks(request, { ask }) }
      },
      'scheduler:create': (input) => control.create(input),
      'scheduler:update': (input) => control.update(input),
      'scheduler:pause': (input) => control.pause(input),
      'scheduler:resume': (input) => control.resume(input),
      'scheduler:delete': (input) => control.delete(input),
      'scheduler:run': (input) => control.run(input),
    }),
    diagnose: () => ({ scheduler: diagnoseScheduler(runtime.readHealth()) }),
    start: () => runtime.start(),
    dispose: () => runtime.dispose(),
  }
}

/** Whether automations run in this process. */
function diagnoseScheduler(health: SchedulerHealth): DiagnosticStage {
  const metadata = { ...health }
  // Both conditions must hold, so a scheduler that is running and on standby at once counts as
  // blocked. Standby takes precedence as the reason, even when the scheduler is not running
  // either.
  if (health.running && !health.standby) return { status: 'pass', reasonCode: 'scheduler-running', metadata }
  return { status: 'blocked', reasonCode: health.standby ? 'scheduler-standby' : 'scheduler-not-running', metadata }
}
