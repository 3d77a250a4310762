/*
 * Provides the gallery with the settings card and the composer notice, along with fixed answers to
 * the two channels they request. The same `hook:list` answer serves both: the card lists all five
 * hooks, while the notice counts only the two that wait.
 */
import type { HookRunSummary, HookSource } from '@loomdesk/ipc/areas/hook'
import type { Gallery } from '../../gallery/gallery.ts'
import { HooksLine } from './HooksLine.tsx'
import { HooksSection } from './HooksSection.tsx'

const shop = '/home/ana/projects/corner-shop/.tarvo/hooks'
/**
 * The shared checksum does not make the hooks one to the notice, since its dismissal keys also
 * contain the name.
 */
const hook = { ofProject: true, disabled: false, waits: true, sha256: 'a' }
const waiting: HookSource[] = [
  { ...hook, name: 'tool_call.sh', event: 'tool_call', path: `${shop}/tool_call.sh` },
  { ...hook, name: 'agent_end.py', event: 'agent_end', path: `${shop}/agent_end.py` },
]

/**
 * Besides the waiting hooks, the list has one already allowed, one with a problem and one outside
 * the project; the last two get no button. The runs cover an ordinary end and a timeout with its
 * error text.
 */
export default {
  title: 'Hooks',
  examples: {
    'Of a project and a person': <HooksSection />,
    'Above the composer': <HooksLine folder="/home/ana/projects/corner-shop" />,
  },
  answers: {
    'hook:list': [
      ...waiting,
      { ...hook, waits: false, name: 'tool_result.js', event: 'tool_result', path: `${shop}/tool_result.js` },
      {
        ...hook,
        waits: false,
        problem: { reason: 'outside' },
        name: 'agent_error',
        event: 'agent_error',
        path: `${shop}/agent_error`,
      },
      {
        ...hook,
        waits: false,
        ofProject: false,
        name: 'prompt_submit.sh',
        event: 'prompt_submit',
        path: '/home/ana/.tarvo/hooks/prompt_submit.sh',
      },
    ] satisfies HookSource[],
    'hook:runs': [
      {
        sessionId: 's',
        runId: 'r',
        hookName: 'tool_call',
        correlationId: 'r:tool_call:1',
        startedAt: '2027-01-01T10:00:00Z',
        finishedAt: '2027-01-01T10:00:01Z',
        statuses: ['completed'],
      },
      {
        sessionId: 's',
        runId: 'r',
        hookName: 'tool_result',
        correlationId: 'r:tool_result:1',
        startedAt: '2027-01-01T09:59:00Z',
        finishedAt: '2027-01-01T10:00:01Z',
        statuses: ['timed_out'],
        error: 'no end within 120 s',
      },
    ] satisfies HookRunSummary[],
  },
} satisfies Gallery
