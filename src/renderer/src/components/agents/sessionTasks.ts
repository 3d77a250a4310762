import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { invoke } from '../../ipc/index.ts'
import { SessionLists, Store, useSessionList, useStore } from '../../store/index.ts'

export const sessionTasks = new SessionLists<TaskSummary>({
  read: async (sessionId) => (await invoke('task:list', { sessionId })).toReversed(),
  pick: (event) => (event.kind === 'task-metrics' ? event.payload : undefined),
  getId: ({ taskId }) => taskId,
  getSessionId: ({ parentSessionId }) => parentSessionId,
})

/** What agents do for the agent of a session, and for each other. The newest first. */
export const useSessionTasks = (sessionId: string) => useSessionList(sessionTasks, sessionId)

/** The agent whose work the panel shows, if it shows one. */
export const openedTask = new Store<string | undefined>(undefined)

export function isAtWork({ status }: Pick<TaskSummary, 'status'>): boolean {
  return status === 'running' || status === 'stop_requested'
}

/** Follows the first task that fits, of whichever conversation is on the screen. */
export function useTask(fits: (task: TaskSummary) => boolean): TaskSummary | undefined {
  return useStore(sessionTasks.store, (lists) => Object.values(lists).flat().find(fits))
}
