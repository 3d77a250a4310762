import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { useCallback, useMemo, useState } from 'react'
import { useStore } from '../../store/index.ts'
import { sessionTasks } from '../agents/sessionTasks.ts'
import { stabilizeLine } from './activity.ts'
import type { ChatEvent } from './chatEvent.ts'

type AgentStart = Pick<TaskSummary, 'startedAt' | 'taskId'>

/**
 * Puts the agents that do the tasks of the session's plan into its conversation. No call there tells of them, unlike of those
 * that the session's own agent has started.
 */
export function useTimelineWithAgents(sessionId: string, timeline: readonly ChatEvent[]): readonly ChatEvent[] {
  // As a text, which stays equal while agents only report their progress, as each does twice a second.
  const listStarts = useCallback(() => {
    const agents = sessionTasks.of(sessionId).filter(({ ultraAssignmentId }) => ultraAssignmentId !== undefined)
    return JSON.stringify(agents.map(({ taskId, startedAt }): AgentStart => ({ taskId, startedAt })))
  }, [sessionId])
  const starts = useStore(sessionTasks.store, listStarts)
  const agents = useMemo((): AgentStart[] => JSON.parse(starts), [starts])
  const [known] = useState(() => new Map<string, ChatEvent>())
  return useMemo(
    () => (agents.length === 0 ? timeline : stabilizeLine(known, interleaveUltraAgents(timeline, agents))),
    [known, timeline, agents],
  )
}

/** One row for all agents that have started between two rows of which the time is known. */
export function interleaveUltraAgents(timeline: readonly ChatEvent[], agents: readonly AgentStart[]): ChatEvent[] {
  const anchors = timeline.flatMap((row, index) => {
    const time = timeOf(row)
    return time === undefined ? [] : [{ index, time }]
  })
  const [first] = anchors
  const byPlace = Map.groupBy(
    agents.toSorted((one, other) => one.startedAt - other.startedAt),
    ({ startedAt }) => {
      if (!first) return timeline.length - 1
      // Agents that have begun before the first message belong to messages that were removed.
      return startedAt < first.time ? undefined : anchors.findLast(({ time }) => time <= startedAt)?.index
    },
  )
  const rowAfter = (index: number): ChatEvent[] => {
    const taskIds = byPlace.get(index)?.map(({ taskId }) => taskId)
    return taskIds ? [{ kind: 'ultra-agents', id: `ultra-agents-${taskIds[0]}`, taskIds }] : []
  }
  return [...rowAfter(-1), ...timeline.flatMap((row, index) => [row, ...rowAfter(index)])]
}

function timeOf(row: ChatEvent): number | undefined {
  if (row.kind === 'user') return row.sentAt
  if (row.kind === 'assistant' || row.kind === 'error') return row.turnStamp?.endedAt
  return row.kind === 'turn-cut' ? row.endedAt : undefined
}
