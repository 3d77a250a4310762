import { join } from 'node:path'
import type { ProcessOwner } from '@loomdesk/engine-shared/storage'
import type { JobEnd } from './backgroundJob.ts'

/** Where a job's worker leaves what the application has to know, also when that has been closed meanwhile. */
export function jobFiles(jobDir: string) {
  return {
    log: join(jobDir, 'combined.log'),
    spec: join(jobDir, 'spec.json'),
    heartbeat: join(jobDir, 'heartbeat.json'),
    result: join(jobDir, 'result.json'),
    cancel: join(jobDir, 'cancel.request'),
  }
}

/** What the worker runs. The environment is the worker's own, since it may hold secrets. */
export interface JobSpec {
  executable: string
  args: readonly string[]
  cwd?: string
  timeoutMs?: number
  keepsInputOpen?: boolean
}

/** A sign of life, which differs each time. */
export interface Heartbeat {
  at: number
  worker: ProcessOwner
  /** The job's own process, once it has started. */
  job?: ProcessOwner
}

export interface JobResult extends JobEnd {
  status: Exclude<JobEnd['status'], 'unknown'>
}

export const CANCELLED: JobResult = { status: 'cancelled', error: 'cancelled by user' }
