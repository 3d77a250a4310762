/*
 * Builds the adapters through which automations start background jobs, do maintenance and send
 * notices. Maintenance goes through a registry that is filled first with the services this
 * application offers. Jobs pass the person's command rules before they start, and notices are
 * broadcast to interfaces.
 */
import {
  createBackgroundJobTargetAdapter,
  createMaintenanceTargetAdapter,
  createNotificationTargetAdapter,
  MaintenanceServiceRegistry,
  registerEngineMaintenanceServices,
} from '@loomdesk/engine-core/automations'
import type { openJobs } from '../jobs/index.ts'
import type { openMemory } from '../memory/index.ts'
import type { World } from '../world/index.ts'

export interface TargetNeeds extends Pick<World, 'approvals' | 'broadcast' | 'listKnownFolders' | 'log'> {
  jobs: Pick<ReturnType<typeof openJobs>, 'service'>
  memory: Pick<ReturnType<typeof openMemory>, 'maintenance'>
}

/** What automations can drive besides agents. */
export function createSchedulerTargets(needs: TargetNeeds) {
  const { approvals, broadcast, jobs, listKnownFolders, log, memory } = needs
  const registry = new MaintenanceServiceRegistry()
  const { missing } = registerEngineMaintenanceServices(registry, {
    memoryProposals: { expire: memory.maintenance.expireProposals },
    teamMemory: {
      canReadCode: true,
      // An automation owned by a project reviews that project alone; with any other owner, or
      // none, all known folders are reviewed.
      review: (owner, options) =>
        memory.maintenance.reviewTeamMemories(owner?.scope === 'project' ? [owner.id] : listKnownFolders(), options),
    },
    // The artifacts of tools go with their sessions. A person may come back to an archived one.
    backgroundOutputs: jobs.service,
  })
  log.debug({ missing }, 'Automations cannot keep all in order')
  return [
    createBackgroundJobTargetAdapter({
      start(job) {
        const { command, args = [] } = job.process
        // The rules judge a whole line, so command and arguments are joined with blanks: `git`
        // with `push` and `--force` is checked as `git push --force`. Throwing here means that the
        // job never starts.
        const line = [command, ...args].join(' ')
        if (approvals.isCommandForbidden(line)) throw new Error(`A rule of the person's forbids this command: ${line}`)
        return jobs.service.start(job)
      },
    }),
    createMaintenanceTargetAdapter(registry),
    createNotificationTargetAdapter({
      async publish({ title, body, severity }) {
        broadcast({ kind: 'automation-notice', payload: { title, body, severity } })
      },
    }),
  ]
}
