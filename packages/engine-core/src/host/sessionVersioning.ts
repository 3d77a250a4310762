/*
 * Connects the checkpoint store to the runtime host, so that a session's files and conversation
 * can be compared, restored or rewound to an earlier turn. Requests pass through #open, which
 * checks them, looks up the session and picks the checkpoints: shared ones for the session's own
 * workspace root, or separate ones for another folder. The shared ones find folders in a map that
 * follow and #open fill and delete clears. Restoring messages also starts the session again, under
 * its own id or a new one.
 */
import { resolve } from 'node:path'
import type { SessionExtension } from '@loomdesk/engine-agents'
import {
  type EngineLogger,
  isRecord,
  type PendingRewind,
  type ProviderMessage,
  type RewindReport,
  type WorkspaceDiffEntry,
} from '@loomdesk/engine-shared'
import { Checkpoints, copyCheckpoints, createCheckpointExtension, type RewindPreview } from '../checkpoints/index.ts'
import { type EngineSessionRecord, isContextMessage, opensTurn } from '../sessions/index.ts'
import type { LocalRuntimeHost } from './localRuntimeHost.ts'
import type { CheckpointInput, RestoreInput, RewindInput, StartInput, StartResult } from './types.ts'

interface Needs {
  dataDir: string | undefined
  logger?: EngineLogger | undefined
  host: LocalRuntimeHost
  start(input: StartInput): Promise<StartResult>
}

/** A request that could not be carried out as it stands. */
class SessionVersioningError extends Error {
  /**
   * Sets malformed requests apart from other failures here, such as an unknown session, which
   * throw a plain Error.
   */
  readonly code = 'invalid_restore'
}

/** Keeps the files of the engine's sessions turn by turn, and takes turns back. */
export class SessionVersioning {
  readonly #needs: Needs
  readonly #checkpoints: Checkpoints
  readonly #folders = new Map<string, string>()

  constructor(needs: Needs) {
    this.#needs = needs
    // The folder is looked up at each call, so sessions that are added to the map later are found
    // as well.
    this.#checkpoints = this.#openCheckpoints((sessionId) => {
      const folder = this.#folders.get(sessionId)
      if (folder === undefined) throw new Error(`Nobody knows where session ${sessionId} works.`)
      return folder
    })
  }

  /** Takes a checkpoint for each turn of a session. */
  follow(sessionId: string, folder: string): SessionExtension {
    this.#folders.set(sessionId, folder)
    return createCheckpointExtension(this.#checkpoints, sessionId)
  }

  async compare(input: CheckpointInput): Promise<WorkspaceDiffEntry[]> {
    const { session, checkpoints } = await this.#open(input)
    return checkpoints.compare(session.sessionId, input.checkpointRunCount)
  }

  /** Answers how the session has started again, if it has. */
  async restore(input: RestoreInput): Promise<StartResult | undefined> {
    const { checkpointRunCount, restore, start } = input
    // Without `restore`, the files go back and the conversation stays.
    const { messages = false, workspace = true, paths } = restore ?? {}
    if (!messages && !workspace) throw new SessionVersioningError('restore.messages or restore.workspace must be true')
    if (messages && !start) throw new SessionVersioningError('start is required when restore.messages is true')
    const { host } = this.#needs
    const { session, checkpoints } = await this.#open(input)
    const { sessionId, metadata } = session
    // The check of `start` only narrows its type here, as the line above has already refused
    // messages without it.
    if (!messages || !start) {
      await checkpoints.restore(sessionId, checkpointRunCount, paths)
      return undefined
    }
    // Reading comes before stopping, so a failed read leaves the session running and unchanged.
    const kept = cutBehind(await host.readSessionMessages(sessionId), checkpointRunCount)
    // A blank id counts as none, and the session then goes on under its own.
    const startedId = start.config.sessionId?.trim() || sessionId
    const goesOn = startedId === sessionId
    // Has to come before the stop: a running turn is a reason to refuse, not something to break
    // off.
    if (host.hasTurn(sessionId)) throw new Error(`Session ${sessionId} is running a turn.`)
    if (goesOn) await host.stopSession(sessionId)
    // Under a new id the old conversation stays whole, and the shortened copy goes to the new
    // session as its initial messages.
    const shorten = async () => {
      if (goesOn) await host.cutMessages(sessionId, kept)
    }
    // The cut is handed over as a callback, so the restore decides when it happens. Without files
    // to restore it runs directly.
    if (workspace) await checkpoints.restore(sessionId, checkpointRunCount, paths, shorten)
    else await shorten()
    const { checkpoint, checkpointEnabled } = metadata ?? {}
    // The checkpoints of a session go with it.
    const taken =
      checkpoint !== undefined && !goesOn
        ? await copyCheckpoints(session.workspaceRoot, checkpoint, sessionId, startedId)
        : checkpoint
    // Stored checkpoint data wins over the same keys in start.sessionMetadata. If there is none,
    // the caller's metadata stays as given.
    return this.#needs.start({
      ...start,
      config: { ...start.config, sessionId: startedId },
      // The stored session contains its summaries, too.
      initialMessages: goesOn ? undefined : kept,
      sessionMetadata: {
        ...start.sessionMetadata,
        ...(taken !== undefined && { checkpoint: taken, checkpointEnabled }),
      },
    })
  }

  async previewRewind(input: RewindInput): Promise<RewindPreview> {
    const { checkpointRunCount, state = {}, teamMemoryDecision } = input
    const { session, checkpoints } = await this.#open(input)
    return checkpoints.describeRewind(session.sessionId, checkpointRunCount, { state, teamMemoryDecision })
  }

  async rewind(input: RewindInput): Promise<RewindReport> {
    const { checkpointRunCount, state = {}, teamMemoryDecision, journal } = input
    const { session, checkpoints } = await this.#open(input)
    return checkpoints.rewind(session.sessionId, checkpointRunCount, { state, teamMemoryDecision }, journal)
  }

  async findPendingRewind(sessionId: string): Promise<PendingRewind> {
    // With the id alone, #open takes run count 0 and the session's own workspace root.
    const { session, checkpoints } = await this.#open({ sessionId })
    return checkpoints.findPendingRewind(session.sessionId)
  }

  async resolvePendingRewind(sessionId: string, action: 'discard' | 'resume'): Promise<RewindReport | null> {
    const { session, checkpoints } = await this.#open({ sessionId })
    if (action === 'resume') return checkpoints.resumePendingRewind(session.sessionId)
    checkpoints.discardPendingRewind(session.sessionId)
    return null
  }

  /**
   * The map entry goes first, so both folders are passed along instead of being looked up.
   */
  async delete({ sessionId, cwd, workspaceRoot, metadata }: EngineSessionRecord): Promise<void> {
    this.#folders.delete(sessionId)
    if (metadata?.checkpointEnabled) await this.#checkpoints.delete(sessionId, [workspaceRoot, cwd])
  }

  /** Resolves when nothing is written any more. */
  settle(): Promise<void> {
    return this.#checkpoints.settle()
  }

  /** The checkpoints of a session, for the folder in which it works or for another one of the same repository. */
  async #open({ sessionId, checkpointRunCount = 0, cwd }: Partial<CheckpointInput> & { sessionId: string }) {
    const id = sessionId.trim()
    if (id === '') throw new SessionVersioningError('sessionId is required')
    // 0 stands for the state before the first turn; -1 and 1.5 are refused.
    if (!Number.isInteger(checkpointRunCount) || checkpointRunCount < 0) {
      throw new SessionVersioningError('checkpointRunCount must be 0 or a positive integer')
    }
    // The constructor accepts a missing dataDir, so its absence shows only when a request needs
    // checkpoints.
    if (this.#needs.dataDir === undefined) throw new Error('Checkpoints need a "dataDir".')
    const session = await this.#needs.host.getSession(id)
    if (!session) throw new Error(`Session ${id} not found`)
    const { workspaceRoot } = session
    // A relative cwd is resolved against the current directory of the process, not against the
    // workspace root.
    const folder = cwd?.trim() ? resolve(cwd) : workspaceRoot
    if (folder !== workspaceRoot) {
      // Made for this request alone. The map keeps the session's own folder, so its shared
      // checkpoints are not redirected.
      return { session, checkpoints: this.#openCheckpoints(() => folder, workspaceRoot) }
    }
    // Sessions that were never followed since this object was made become known here.
    this.#folders.set(id, folder)
    return { session, checkpoints: this.#checkpoints }
  }

  /** What was kept of the files in `origin` counts as kept of those in the session's folder. */
  #openCheckpoints(resolveFolder: (sessionId: string) => string, origin?: string): Checkpoints {
    const { dataDir = '', logger, host } = this.#needs
    return new Checkpoints({
      dataDir,
      logger,
      now: Date.now,
      isElsewhere: origin !== undefined,
      engine: {
        async get(sessionId) {
          const session = await host.getSession(sessionId)
          // The history is moved only in what is read; the stored record keeps its folders.
          return session && origin !== undefined ? moveCheckpoints(session, origin, resolveFolder(sessionId)) : session
        },
        readMessages: (sessionId) => host.readSessionMessages(sessionId),
        updateMetadata: (sessionId, change) => host.updateSessionMetadata(sessionId, change),
      },
      sessions: {
        isKnown: async (sessionId) => (await host.getSession(sessionId)) !== undefined,
        resolveFolder,
        readMessages: async (sessionId) =>
          (await host.readSessionMessages(sessionId)).filter((message) => !isContextMessage(message)),
        cutConversation: async (sessionId, messageId) => {
          // Searches the unfiltered messages, so context messages before the cut are kept.
          const messages = await host.readSessionMessages(sessionId)
          const end = messages.findIndex(({ id }) => id === messageId)
          // The found message goes too: at index 4, messages 0 to 3 stay. An unknown id cuts
          // nothing.
          if (end !== -1) await host.cutMessages(sessionId, messages.slice(0, end))
        },
        change: (sessionId, work) => host.whileAtRest(sessionId, work),
        // Refuses for whichever session works in the folder, which need not be the one asked
        // about; the error names the worker.
        requireRest: (sessionId) => {
          const worker = host.findWorker(resolveFolder(sessionId))
          if (worker !== undefined) throw new Error(`The agent of session ${worker} is working with these files.`)
        },
      },
    })
  }
}

/**
 * Lets history entries of `origin` pass for entries of `folder`, in a copy. Entries of other
 * folders stay as they are, and a checkpoint without a history list is returned untouched.
 */
function moveCheckpoints(session: EngineSessionRecord, origin: string, folder: string): EngineSessionRecord {
  const { checkpoint } = session.metadata ?? {}
  if (!isRecord(checkpoint) || !Array.isArray(checkpoint.history)) return session
  const history = checkpoint.history.map((entry: unknown) =>
    isRecord(entry) && entry.folder === origin ? { ...entry, folder } : entry,
  )
  return { ...session, metadata: { ...session.metadata, checkpoint: { ...checkpoint, history } } }
}

/** What was said until so many turns had ended. */
function cutBehind(messages: readonly ProviderMessage[], runCount: number): readonly ProviderMessage[] {
  // Counting from 0, the entry at runCount opens the first turn to drop. With openings at messages
  // 0, 4 and 9, a count of 2 finds message 9 and keeps 0 to 8. With fewer turns than that,
  // everything is kept.
  const next = messages.filter(opensTurn)[runCount]
  return next ? messages.slice(0, messages.indexOf(next)) : messages
}
