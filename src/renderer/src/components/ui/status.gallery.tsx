/*
 * Sets out a gallery page of how states look: marks, pills, task statuses, costs, notices,
 * progress, loading, emptiness and failure. Two lists at the top feed the examples that repeat one
 * component for each tone or status. The other examples are written out by hand, often with values
 * at the edge.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import {
  AgentChip,
  Button,
  Coste,
  EmptyState,
  InlineError,
  Kbd,
  LoomMark,
  NoticeLine,
  Pill,
  Progress,
  Skeleton,
  Spinner,
  StatusMark,
  TaskStatusIcon,
  TaskStatusPill,
} from './index.ts'

/**
 * The keys are handed on as the tone, the words as the label, so a key has to be a tone that the
 * components know.
 */
const tones = {
  neutral: 'Idle',
  accent: 'Running',
  success: 'Finished',
  warning: 'Needs you',
  error: 'Failed',
} as const
/**
 * Object.entries gives its keys back as plain strings. The cast restores the tone type, which
 * holds because the literal above has no other keys.
 */
const entries = Object.entries(tones) as [keyof typeof tones, string][]
/**
 * Without as const these would be plain strings and not fit the status prop. Nothing checks that
 * the list is complete, so a new status has to be added by hand.
 */
const taskStatuses = ['pending', 'in_progress', 'done', 'blocked', 'dropped'] as const

/**
 * Coste appears without a value, with 0 and with 20, which take its three branches: a dash, the
 * word for local, a formatted amount. The empty onRetry is there because InlineError shows its
 * button only when it gets one.
 */
export default {
  title: 'States',
  examples: {
    'Marks and pills': (
      <div className="flex flex-wrap gap-x-6 gap-y-3">
        {entries.map(([tone, label]) => (
          <div key={tone} className="flex items-center gap-2">
            <StatusMark tone={tone} label={label} />
            <Pill tone={tone}>{label}</Pill>
          </div>
        ))}
      </div>
    ),
    Tasks: (
      <div className="flex flex-wrap gap-x-6 gap-y-3">
        {taskStatuses.map((status) => (
          <div key={status} className="flex items-center gap-2">
            <TaskStatusIcon status={status} />
            <TaskStatusPill status={status} />
          </div>
        ))}
      </div>
    ),
    'Agent and cost': (
      <div className="flex flex-wrap items-center gap-4">
        <AgentChip />
        <AgentChip agent="reviewer" />
        <AgentChip agent="reviewer" pinned />
        <Coste />
        <Coste usd={0} />
        <Coste usd={20} />
      </div>
    ),
    Lines: (
      <div className="flex max-w-lg flex-col gap-2">
        {entries.map(([tone, label]) => (
          <NoticeLine
            key={tone}
            tone={tone}
            action={
              <Button size="sm" variant="secondary">
                Show
              </Button>
            }
          >
            {label}: a sentence that may well be longer than there is room for in a narrow window
          </NoticeLine>
        ))}
      </div>
    ),
    Busy: (
      <div className="flex items-center gap-4">
        <Spinner size="sm" />
        <Spinner />
        <Spinner size="lg" label="Reading the folder" />
        <LoomMark size="lg" />
      </div>
    ),
    Progress: (
      <div className="grid max-w-sm gap-3">
        <Progress value={3} total={4} label="Steps" />
        <Progress value={1} total={1} tone="success" label="Tests" />
        <Progress value={9} total={10} tone="warning" label="Budget" />
        <Progress value={0} total={0} label="Nothing yet" />
      </div>
    ),
    Loading: (
      <div className="max-w-sm space-y-2">
        <Skeleton className="w-2/3" />
        <Skeleton />
        <Skeleton className="w-4/5" />
      </div>
    ),
    Empty: (
      <EmptyState
        title="No sessions in this folder"
        description="Archived sessions are under the filter above."
        action={<Button>New session</Button>}
        className="px-0"
      />
    ),
    Failed: (
      <InlineError className="max-w-xl" onRetry={() => {}}>
        The folder could not be read: permission denied for /srv/projects/billing-service/node_modules/.cache.
      </InlineError>
    ),
    Keys: (
      <p>
        Send with <Kbd>Ctrl Enter</Kbd>
      </p>
    ),
  },
} satisfies Gallery
