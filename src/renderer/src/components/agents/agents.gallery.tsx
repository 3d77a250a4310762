/*
 * Sets out the agent views with invented tasks: the line, the full list, the empty list and the
 * pages of two single agents. The session id 'agents' ties it together, as the examples pass it,
 * the tasks carry it as their parent and the answer to 'task:list' compares against it.
 */
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import type { Gallery } from '../../gallery/gallery.ts'
import { AgentPage } from './AgentPage.tsx'
import { AgentsLine } from './AgentsLine.tsx'
import { AgentsPanel } from './AgentsPanel.tsx'

/**
 * A start 95 seconds before loading gives the running agents some time already spent.
 */
const start = Date.now() - 95_000

/**
 * Makes a running task and lets `more` override it, since that is spread last: with status
 * 'cancelled' in it, the 'running' above no longer counts.
 */
function task(taskId: string, title: string, more: Partial<TaskSummary> = {}): TaskSummary {
  return {
    taskId,
    parentSessionId: 'agents',
    agentSessionId: `agents__${taskId}`,
    title,
    status: 'running',
    phase: 'working',
    background: false,
    startedAt: start,
    durationMs: 0,
    modelId: 'large',
    tokensIn: 21_000,
    tokensOut: 1_400,
    toolUses: 4,
    pendingApproval: false,
    taskDescription: `${title}. Say what you have found.`,
    ...more,
  }
}

/**
 * With the start 95 seconds ago, these agents ended 55 seconds ago, after 40 seconds of work.
 */
const ended = { endedAt: start + 40_000, costUsd: 0.034 }
/**
 * Stands outside the list because its own page is shown as well.
 */
const failed = task('d', 'Count the words', { ...ended, status: 'failed', errorMessage: 'The key was refused.' })
const apart = task('c', 'Look for dead links', {
  ...ended,
  status: 'completed',
  copy: {
    folder: '/home/ana/.loomdesk/worktrees/website/loom-agent-1a2b3c4d-5e6f7a8b',
    branch: 'loom/agent-1a2b3c4d-5e6f7a8b',
    changes:
      'It has changed these files:\nM\tdocs/start.md\nA\tdocs/links/checked-in-the-whole-documentation.md\nThe copy',
  },
})
/**
 * Covers the states side by side. Turned round as in sessionTasks and then put through
 * arrangeTasks, they come out as b, a, a1, e, d, c: those at work first, a1 below its parent a,
 * and equal starts left in the order they had.
 */
const tasks = [
  task('a', 'Find who calls the price list', {
    agentName: 'review',
    currentTool: 'read_files',
    currentTarget: 'src/a/very/long/path/to/a/file/that/does/not/fit.ts',
    costUsd: 0.12,
  }),
  task('a1', 'Read the tests of the price list', { parentTaskId: 'a', phase: 'queued' }),
  task('b', 'Translate the receipts', { pendingApproval: true }),
  apart,
  failed,
  task('e', 'Sort the pictures', { ...ended, status: 'cancelled' }),
]

/**
 * Any session id but 'agents' gets an empty list, which the example None relies on. In the
 * messages the tool call and its result share the id 'x', which is what links the one to the
 * other.
 */
export default {
  title: 'Agents at work',
  examples: {
    Line: <AgentsLine sessionId="agents" />,
    All: (
      <div className="max-w-105 border border-border">
        <AgentsPanel sessionId="agents" />
      </div>
    ),
    None: <AgentsPanel sessionId="none" />,
    'One that has failed': (
      <div className="max-w-105 border border-border">
        <AgentPage task={failed} onBack={() => {}} />
      </div>
    ),
    'One with a copy of its own': (
      <div className="max-w-105 border border-border">
        <AgentPage task={apart} onBack={() => {}} />
      </div>
    ),
  },
  answers: {
    'task:list': ({ sessionId }) => (sessionId === 'agents' ? tasks : []),
    'task:readMessages': [
      { role: 'user', content: 'Count the words. Say what you have found.' },
      {
        role: 'assistant',
        content: [
          { type: 'text', text: 'I look.' },
          { type: 'tool_use', id: 'x', name: 'read_files', input: { files: [{ path: 'a.txt' }] } },
        ],
      },
      { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'x', name: 'read_files', content: 'One two.' }] },
    ],
  },
} satisfies Gallery
