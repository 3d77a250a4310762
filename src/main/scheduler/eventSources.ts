import { randomUUID } from 'node:crypto'
import { posix } from 'node:path'
import {
  AUTOMATION_EVENT_CAUSES_ATTRIBUTE,
  AUTOMATION_EVENT_GIT_HEAD_CHANGED,
  AUTOMATION_EVENT_ORIGIN_ATTRIBUTE,
  AUTOMATION_EVENT_RUN_FINISHED,
  AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
  type AutomationEvent,
} from '@loomdesk/engine-core/automations'
import { type JsonObject, withoutUndefined } from '@loomdesk/engine-shared'
import type { gitService } from '../git/index.ts'
import type { watchFolder } from '../watch/index.ts'

export interface AutomationEventSourceOptions {
  workspaceRoot: string
  /** Which changes in the workspace are events. The ends of runs are events in any case. */
  watchWorkspace: 'files' | 'gitHead' | false
  /** May refuse the event. */
  ingestEvent(event: AutomationEvent): unknown
  /** The automations whose runs may have caused what has happened in this time. */
  listCauses(fromMs: number, toMs: number): string[]
  readGitHead: typeof gitService.readHead
  readGitHeadTime: typeof gitService.readHeadTime
  watchDirectory: typeof watchFolder
  /** Told of failures, after which the source goes on. */
  onError(error: unknown): void
  gitPollIntervalMs?: number
  /** How long no further file may change before the changes are told. */
  filesDebounceMs?: number
  maxReportedPaths?: number
  now?: () => number
  newEventId?: () => string
}

export type AutomationEventSource = ReturnType<typeof createAutomationEventSources>

/** Files that have changed for the same reason. */
interface Burst {
  causes: string[]
  paths: Set<string>
}

const FINISHED_STATUS: Partial<Record<string, string>> = {
  'schedule.execution.completed': 'success',
  'schedule.execution.failed': 'failed',
}

/** How much later than it happens a change of a file may be noticed. */
const NOTICED_WITHIN_MS = 1000

/** Tells automations what happens in a folder, and which runs have ended. While it is stopped, it tells nothing. */
export function createAutomationEventSources(options: AutomationEventSourceOptions) {
  const { workspaceRoot, watchWorkspace, listCauses, onError } = options
  const { gitPollIntervalMs = 5000, filesDebounceMs = 1000, maxReportedPaths = 200 } = options
  const { now = Date.now, newEventId = randomUUID } = options
  /** The changes by their causes, so that a person's are not lost among those of an agent. */
  const bursts = new Map<string, Burst>()
  /** Absent while it is stopped. Each start has its own, so that a poll notices when it is over. */
  let running: object | undefined
  let filesTimer: NodeJS.Timeout | undefined
  let gitTimer: NodeJS.Timeout | undefined
  let endWatch: (() => void) | undefined
  let lastHead: { commit: string; readAt: number } | undefined

  function emit(event: Omit<AutomationEvent, 'occurredAt'>): void {
    try {
      options.ingestEvent({ ...event, occurredAt: new Date(now()).toISOString() })
    } catch (error) {
      onError(error)
    }
  }

  function notePaths(paths: readonly string[]): void {
    if (!running || paths.length === 0) return
    let causes: string[]
    try {
      causes = listCauses(now() - NOTICED_WITHIN_MS, now()).toSorted()
    } catch (error) {
      // Told without its causes, a change of an agent would start the agent again.
      onError(error)
      return
    }
    const key = causes.join(' ')
    const burst = bursts.get(key) ?? { causes, paths: new Set() }
    bursts.set(key, burst)
    for (const path of paths) burst.paths.add(path)
    clearTimeout(filesTimer)
    filesTimer = setTimeout(emitFiles, filesDebounceMs)
  }

  function emitFiles(): void {
    const pending = [...bursts.values()]
    bursts.clear()
    for (const { causes, paths } of pending) {
      const listed = [...paths].slice(0, maxReportedPaths)
      const extensions = new Set([...paths].map((path) => posix.extname(path)))
      extensions.delete('')
      emit({
        eventId: newEventId(),
        eventType: AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
        source: 'workspace',
        subject: listed[0],
        workspaceRoot,
        attributes: { changedCount: paths.size, extensions: [...extensions].toSorted(), ...nameCauses(causes) },
        payload: { paths: listed, truncated: listed.length < paths.size },
        dedupeKey: `${AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED}:${workspaceRoot}`,
      })
    }
  }

  async function pollHead(start: object): Promise<void> {
    try {
      const readAt = now()
      const head = await options.readGitHead(workspaceRoot)
      // Before the first commit, and while the folder is gone, there is nothing to compare.
      const previous = head && head.commit !== lastHead?.commit ? lastHead : undefined
      const movedAt = previous && (await options.readGitHeadTime(workspaceRoot))
      if (running !== start) return
      if (head && previous) {
        const causes = listCauses(movedAt ?? previous.readAt, movedAt ?? now())
        emitHead(head, previous.commit, causes)
      }
      if (head) lastHead = { commit: head.commit, readAt }
    } catch (error) {
      onError(error)
    }
    if (running === start) gitTimer = setTimeout(() => void pollHead(start), gitPollIntervalMs).unref()
  }

  function emitHead(head: { commit: string; branch?: string }, previousCommit: string, causes: string[]): void {
    emit({
      eventId: newEventId(),
      eventType: AUTOMATION_EVENT_GIT_HEAD_CHANGED,
      source: 'git',
      subject: head.branch ?? head.commit,
      workspaceRoot,
      attributes: { ...head, ...nameCauses(causes) },
      payload: { ...head, previousCommit },
      dedupeKey: `${AUTOMATION_EVENT_GIT_HEAD_CHANGED}:${workspaceRoot}`,
    })
  }

  return {
    start(): void {
      if (running) return
      running = {}
      if (watchWorkspace === 'gitHead') void pollHead(running)
      if (watchWorkspace !== 'files') return
      try {
        endWatch = options.watchDirectory(workspaceRoot, (changes) => {
          // After an overflow, the watcher cannot tell which files have changed.
          if (changes !== 'rescan') notePaths(changes.map(({ path }) => path))
        })
      } catch (error) {
        onError(error)
      }
    },

    /** What was not told yet is dropped. The commit stays known, so that the next start tells of another one. */
    stop(): void {
      running = undefined
      clearTimeout(filesTimer)
      clearTimeout(gitTimer)
      bursts.clear()
      endWatch?.()
      endWatch = undefined
    },

    /** Takes what the engine tells of runs. Throws for the end of a run that it does not name. */
    publisher(eventType: string, payload: JsonObject): void {
      const status = FINISHED_STATUS[eventType]
      // A run may still end while the application does, and is to set off nothing more.
      if (!running || status === undefined) return
      const { scheduleId, runId, sessionId } = payload
      if (!isText(scheduleId)) throw new Error(`${eventType} arrived without scheduleId`)
      if (!isText(runId)) throw new Error(`${eventType} arrived without runId (schedule ${scheduleId})`)
      const facts = withoutUndefined({ scheduleId, status, sessionId: isText(sessionId) ? sessionId : undefined })
      emit({
        eventId: `${AUTOMATION_EVENT_RUN_FINISHED}:${runId}`,
        eventType: AUTOMATION_EVENT_RUN_FINISHED,
        source: 'automation',
        subject: scheduleId,
        // Without a folder: automations of all projects may wait for it.
        attributes: { [AUTOMATION_EVENT_ORIGIN_ATTRIBUTE]: scheduleId, ...facts },
        payload: { ...facts, runId },
        dedupeKey: `${AUTOMATION_EVENT_RUN_FINISHED}:${scheduleId}`,
      })
    },
  }
}

function nameCauses(causes: readonly string[]): JsonObject {
  return causes.length > 0 ? { [AUTOMATION_EVENT_CAUSES_ATTRIBUTE]: causes } : {}
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
