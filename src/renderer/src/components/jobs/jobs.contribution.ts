/*
 * Registers what background jobs and monitors add to the application: a panel tab, news rows, a
 * line at the composer, a settings card and the wording for their tools. It also tells which jobs
 * end with a deleted session. The session stores are handed over under "follows" and are read
 * again by the tab's condition. Panel, line and card are imported inside functions, so their
 * modules are not loaded here.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import { Eye, Hourglass, SquareActivity } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { JobNewsRow, MonitorNewsRow } from './newsRows.tsx'
import { findJobName, isRunning, sessionJobs, sessionMonitors } from './sessionJobs.ts'

contribute('jobs', {
  follows: [sessionJobs.store, sessionMonitors.store],
  panelTabs: [
    {
      id: 'monitors',
      label: 'jobs.tab',
      icon: SquareActivity,
      // Ended jobs and stopped monitors count too, so the tab stays while there is something to
      // look back on.
      when: (_, { id }) => sessionJobs.of(id).length + sessionMonitors.of(id).length > 0,
      Panel: lazyPiece(async () => (await import('./JobsPanel.tsx')).JobsPanel),
    },
  ],
  news: {
    job: { recognizes: ({ name }) => typeof name === 'string' && name.trim() !== '', Row: JobNewsRow },
    monitor: { recognizes: ({ monitorId }) => typeof monitorId === 'string', Row: MonitorNewsRow },
  },
  // Gives a sentence that names the jobs about to end, or undefined if there is nothing to say.
  // The list is asked for over IPC and not taken from the store.
  async endsWithSession({ id: sessionId }, isDeleted) {
    if (!isDeleted) return undefined
    // Jobs on other machines that are only watched go on.
    const ending = (await invoke('backgroundJob:list', { sessionId })).filter(
      (job) => isRunning(job) && job.kind !== 'ssh-watch',
    )
    return ending.length > 0 ? i18n.t('jobs.endToo', { names: ending.map(({ name }) => name).join(', ') }) : undefined
  },
  composerLines: [{ order: 3, Line: lazyPiece(async () => (await import('./JobsLine.tsx')).JobsLine) }],
  settings: [{ section: 'advanced', Card: lazyPiece(async () => (await import('./JobSettings.tsx')).JobSettings) }],
  tools: {
    jobStart: {
      names: /^background_job$/,
      icon: SquareActivity,
      action: 'jobs.actionStart',
      question: 'jobs.question',
      done: 'jobs.started',
    },
    job: {
      names: /_background_job(?:_|$)/,
      icon: Hourglass,
      // This entry covers several tools, so the text is chosen by name: "wait_background_job"
      // speaks of waiting, the others of looking. The pattern needs an underscore before
      // "background_job", which keeps the bare "background_job" of the entry above out.
      action: (tool) => ({ key: tool === 'wait_background_job' ? 'jobs.actionWait' : 'jobs.actionLook' }),
      // The input of a tool has no known shape, so it is checked to be a record before jobId is
      // read. For anything else the lookup receives false.
      target: (input) => findJobName(isRecord(input) && input.jobId),
      done: 'jobs.looked',
    },
    monitorStart: {
      names: /^monitor_start$/,
      icon: Eye,
      action: 'monitors.actionStart',
      question: 'monitors.question',
      done: 'monitors.started',
    },
    monitor: {
      names: /^monitor_/,
      icon: Eye,
      action: 'monitors.actionLook',
      question: 'monitors.questionLook',
      done: 'monitors.looked',
    },
  },
})
