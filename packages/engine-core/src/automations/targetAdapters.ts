/*
 * Lets an automation start a background job, run a maintenance service or publish a notification.
 * Each factory closes over the service it is given and returns an adapter whose execute checks the
 * config before it calls that service. A config that does not fit rejects with
 * 'invalid-target-config', and what the service itself throws passes through to the caller.
 */
import { isFilled, isRecord, type ScheduleOwner } from '@loomdesk/engine-shared'
import type { BackgroundJobRecord, BackgroundJobService } from '../jobs/index.ts'
import type { MaintenanceServiceRegistry } from './maintenanceServices.ts'
import { isHeadless, SchedulerTargetError, type SchedulerTargetAdapter } from './schedulerTarget.ts'

interface Notice {
  title: string
  body: string
  /** "info" unless the automation says more. */
  severity: string
  owner?: ScheduleOwner | undefined
  headless: boolean
}

/**
 * Taken from the signature of start, so that it follows the service when its input changes.
 */
type JobInput = Parameters<BackgroundJobService['start']>[0]

/** Starts a program that outlives the run. */
export function createBackgroundJobTargetAdapter(service: {
  start(input: JobInput): Pick<BackgroundJobRecord, 'jobId' | 'status'>
}): SchedulerTargetAdapter {
  return {
    type: 'background-job',
    async execute({ config, run }) {
      const job = readJob(config)
      const { jobId, status } = service.start({
        ...job,
        // A second attempt with the same key finds the job of the first.
        ...(job.idempotencyKey === undefined &&
          run.idempotencyKey !== undefined && { idempotencyKey: run.idempotencyKey }),
      })
      // The end of the job is not awaited: 'running' is reported as 'queued', while a status such
      // as 'passed' gives 'completed'.
      return {
        status: status === 'queued' || status === 'running' ? 'queued' : 'completed',
        resourceId: jobId,
        message: `Background job ${jobId} accepted.`,
      }
    },
  }
}

/** Runs one of the services that keep house. */
export function createMaintenanceTargetAdapter(registry: MaintenanceServiceRegistry): SchedulerTargetAdapter {
  return {
    type: 'maintenance',
    async execute(context) {
      const { config, owner, run } = context
      // A config that is no record ends in the same error as one without a serviceId.
      const serviceId = isRecord(config) ? config.serviceId : undefined
      if (!isFilled(serviceId)) {
        throw invalidConfig('Maintenance target requires serviceId.')
      }
      const data = await registry.execute(serviceId, { owner, run, headless: isHeadless(context) })
      return { status: 'completed', resourceId: serviceId, data }
    },
  }
}

/** Tells people something. */
export function createNotificationTargetAdapter(sink: {
  publish(notice: Notice): Promise<void>
}): SchedulerTargetAdapter {
  return {
    type: 'notification',
    async execute(context) {
      const { title, body, severity } = isRecord(context.config) ? context.config : {}
      if (!isFilled(title) || !isFilled(body)) {
        throw invalidConfig('Notification target requires title and body.')
      }
      // Awaited, so that a sink that fails makes the run fail instead of reporting a published
      // notice.
      await sink.publish({
        title: title.trim(),
        body: body.trim(),
        severity: isFilled(severity) ? severity : 'info',
        owner: context.owner,
        headless: isHeadless(context),
      })
      return { status: 'completed', message: 'Notification published.' }
    },
  }
}

function readJob(config: unknown): JobInput {
  if (!isRecord(config)) throw invalidConfig('Background target config is required.')
  const { sessionId, name, process } = config
  if (!isFilled(sessionId) || !isFilled(name)) throw invalidConfig('Background target requires sessionId and name.')
  // A process that is no record leaves command undefined and is refused below. Empty args pass,
  // missing ones do not.
  const { command, args } = isRecord(process) ? process : {}
  if (!isFilled(command) || !Array.isArray(args) || !args.every((argument) => typeof argument === 'string')) {
    throw invalidConfig('Background target requires a structured process command and string args.')
  }
  // Only the engine itself lets a job work outside of its session's folder.
  const { internalAuthorizedCwdRoot: _, ...job } = config
  // Other fields of the config, such as timeoutMs, go along as they are, but process is rebuilt
  // from command and args, which drops anything else in it.
  return { ...job, sessionId, name, process: { command, args } }
}

function invalidConfig(message: string): Error {
  return new SchedulerTargetError('invalid-target-config', message)
}
