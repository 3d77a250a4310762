import { isRecord } from '@loomdesk/engine-shared/browser'
import { Eye, Hourglass, SquareActivity } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { findJobName, sessionJobs, sessionMonitors } from './sessionJobs.ts'

contribute('jobs', {
  follows: [sessionJobs.store, sessionMonitors.store],
  panelTabs: [
    {
      id: 'monitors',
      label: 'jobs.tab',
      icon: SquareActivity,
      when: (_, { id }) => sessionJobs.of(id).length + sessionMonitors.of(id).length > 0,
      Panel: lazyPiece(async () => (await import('./JobsPanel.tsx')).JobsPanel),
    },
  ],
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
      action: (tool) => ({ key: tool === 'wait_background_job' ? 'jobs.actionWait' : 'jobs.actionLook' }),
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
      done: 'monitors.looked',
    },
  },
})
