import { join } from 'node:path'
import { ScheduleBook, SqliteCronStore } from '@loomdesk/engine-core'
import { schedulerChannels } from '@loomdesk/ipc/areas/scheduler'
import { language } from '@loomdesk/ipc/areas/system'
import { serve } from '../ipc/index.ts'
import type { World } from '../service/index.ts'
import type { openWorkflows } from '../workflows/index.ts'
import { SchedulerControl } from './schedulerControl.ts'

interface Needs extends World {
  workflows: Pick<ReturnType<typeof openWorkflows>, 'store'>
}

/** Opens the automations: agents that work by the clock or on events. */
export function openScheduler({ workflows, ...needs }: Needs) {
  const { config, dataDir, now } = needs
  const specs = { dataDir }
  let service: ScheduleBook | undefined
  const getService = () =>
    (service ??= new ScheduleBook(new SqliteCronStore({ dbPath: join(dataDir, 'automations.db'), now })))
  const control = new SchedulerControl({
    ...needs,
    getService,
    specs,
    getLocale: () => config.get(language) ?? 'es',
    readTasks: ({ workflowId, version }) => workflows.store.get(workflowId, version)?.steps,
  })
  return {
    control,
    channels: serve(SERVED, {
      'scheduler:list': (input) => control.list(input),
      'scheduler:inspect': ({ scheduleId }) => control.inspect(scheduleId),
      'scheduler:executions': (input) => control.executions(input),
      'scheduler:stats': ({ scheduleId }) => control.stats(scheduleId),
      'scheduler:report': (input) => control.report(input),
      'scheduler:eventLog': (input) => control.eventLog(input),
      'scheduler:pause': (input) => control.pause(input),
      'scheduler:resume': (input) => control.resume(input),
      'scheduler:delete': (input) => control.delete(input),
      'scheduler:run': (input) => control.run(input),
    }),
    dispose: () => service?.store.close(),
  }
}

const SERVED = {
  'scheduler:list': schedulerChannels['scheduler:list'],
  'scheduler:inspect': schedulerChannels['scheduler:inspect'],
  'scheduler:executions': schedulerChannels['scheduler:executions'],
  'scheduler:stats': schedulerChannels['scheduler:stats'],
  'scheduler:report': schedulerChannels['scheduler:report'],
  'scheduler:eventLog': schedulerChannels['scheduler:eventLog'],
  'scheduler:pause': schedulerChannels['scheduler:pause'],
  'scheduler:resume': schedulerChannels['scheduler:resume'],
  'scheduler:delete': schedulerChannels['scheduler:delete'],
  'scheduler:run': schedulerChannels['scheduler:run'],
}
