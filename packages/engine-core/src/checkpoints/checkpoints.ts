import { rm } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import {
  assertSafeSessionId,
  type CheckpointSummary,
  type EngineLogger,
  isPathInside,
  leveledLog,
  parseAttachmentContext,
  type PendingRewind,
  type ProviderMessage,
  type RewindReport,
  toSlashes,
  type WorkspaceDiffEntry,
} from '@loomdesk/engine-shared'
import { resolveRealPath } from '../access/index.ts'
import { type EngineSessionRecord, opensTurn, type SessionMetadata } from '../sessions/index.ts'
import { declareBuiltinTool } from '../tools/index.ts'
import { CheckpointError } from './checkpointError.ts'
import { addCheckpoint, type CheckpointEntry, findCheckpointForRun, readCheckpoints } from './checkpointEntries.ts'
import { listFolders } from './exactRepository.ts'
import { IgnoredFiles } from './ignoredFiles.ts'
import { isChangedByOthers, replaceFiles } from './replaceFiles.ts'
import { deriveRewindEffects, type KeptState, needsDecision } from './rewindEffects.ts'
import { FileRewindJournal, readRunCount, type RewindJournal, type RewindPlan } from './rewindJournal.ts'
import { describeTranscript, nameRun, type RewindPreview } from './rewindPreview.ts'
import { buildWorkspaceDiff } from './workspaceDiff.ts'
import { deleteCheckpointRefs, WorkspaceHistory } from './workspaceHistory.ts'

export interface CheckpointsNeeds {
  /** Holds the folder `checkpoints`. */
  dataDir: string
  logger?: EngineLogger | undefined
  now(): number
  engine: {
    get(sessionId: string): Promise<EngineSessionRecord | undefined>
    readMessages(sessionId: string): Promise<ProviderMessage[]>
    updateMetadata(sessionId: string, change: (metadata: SessionMetadata) => SessionMetadata): Promise<void>
  }
  sessions: CheckpointSessions
  /** The folder is not the one in which the session's agents work. What is done there tells nothing of them. */
  isElsewhere?: boolean
}

/** What only their program knows of the sessions. */
interface CheckpointSessions {
  isKnown(sessionId: string): Promise<boolean> | boolean
  resolveFolder(sessionId: string): string
  /** The conversation as people read it. */
  readMessages(sessionId: string): Promise<ProviderMessage[]>
  /** Removes a message with all that came after it. */
  cutConversation(sessionId: string, messageId: string): Promise<void>
  /** Does something while no turn of the session begins. */
  change<T>(sessionId: string, work: () => Promise<T>): Promise<T>
  /** Throws while somebody works with the session's files. */
  requireRest(sessionId: string): void
}

/** How long a model's request takes until it has left. */
const REQUEST_MS = 20

/** The name of the files' state at the end of the last turn. It is no checkpoint of the list. */
const TURN_END = 'turn-end'
/** The name of the state in which the agent has left the files. It lacks changes of the person that an undo has kept. */
const AGENT_END = 'agent-end'

/**
 * Keeps the files of each session as they are when a message is sent, and takes back what its agent has done since then.
 *
 * Checkpoint n is the folder after n runs, as the next message found it: what a person has changed in between is part of it.
 */
export class Checkpoints {
  readonly #needs: CheckpointsNeeds
  /** The last work with the files of each session. */
  readonly #work = new Map<string, Promise<unknown>>()

  constructor(needs: CheckpointsNeeds) {
    this.#needs = needs
  }

  /**
   * Call it when a run begins, and let nothing change a file before it has settled. `isTriedAgain` says that the run goes on
   * with a turn in which the agent has answered before. It never fails.
   */
  take(sessionId: string, isTriedAgain = false): Promise<void> {
    // The model's request leaves now. Each start of git would hold it up, and people wait for the answer.
    this.#work.set(sessionId, Promise.all([this.#work.get(sessionId), delay(REQUEST_MS)]))
    return this.#attempt(sessionId, 'A checkpoint could not be taken', async (workspace) => {
      const { engine } = this.#needs
      const folder = this.#needs.sessions.resolveFolder(sessionId)
      const messages = await engine.readMessages(sessionId)
      const opening = messages.findLast(opensTurn)
      const history = readCheckpoints((await engine.get(sessionId))?.metadata, messages)
      const isOfTurn = (entry: CheckpointEntry) =>
        entry.messageId === opening?.id && (entry.folder === undefined || entry.folder === folder)
      // A turn that is tried again has its checkpoint, also where the person has said something in the middle of it.
      if (!opening?.id || history.some(isOfTurn) || (isTriedAgain && history.at(-1)?.folder === folder)) return
      const createdAt = this.#needs.now()
      const runCount = messages.filter(opensTurn).length - 1
      // Another session may be in the middle of an undo in the same folder.
      await workspace.whileAlone(doNothing)
      // An agent that only answers leaves the files so.
      const tree = await workspace.capture()
      const name = `${createdAt}-${runCount}`
      const agentEnd = await workspace.find(AGENT_END)
      const isChanged = agentEnd !== undefined && (await workspace.listDifferences(agentEnd, tree)).length > 0
      const left = isChanged ? await workspace.keep(`${agentEnd}^{tree}`, `${name}-left`) : undefined
      const ref = await workspace.keep(tree, name, TURN_END, AGENT_END)
      const entry = { ref, createdAt, runCount, kind: 'commit', messageId: opening.id, folder, left } as const
      await engine.updateMetadata(sessionId, (metadata) => addCheckpoint(metadata, entry))
      // Whoever goes on after an undo that was cut short wants the files as they are.
      this.#journalOf(sessionId).rollback()
    })
  }

  /** Notes how an agent has left the files, so that later changes are known as somebody else's. It never fails. */
  noteTurnEnd(sessionId: string): Promise<void> {
    return this.#attempt(sessionId, 'The files at the end of a turn could not be noted', async (workspace) => {
      await workspace.keep(await workspace.capture(), TURN_END, AGENT_END)
      const ignored = this.#ignoredOf(sessionId)
      const held = await workspace.findHeld(ignored.listOpen())
      ignored.close((path) => held.has(path))
    })
  }

  /**
   * Call it before a tool runs. Of files that git ignores, no checkpoint knows how they were, so the old ones are kept where the
   * tool says which it writes. It never fails.
   */
  async keepIgnored(sessionId: string, toolName: string, input: unknown): Promise<void> {
    const folder = resolveRealPath(this.#needs.sessions.resolveFolder(sessionId))
    const targets = declareBuiltinTool(toolName, folder)?.targets?.(input) ?? []
    const inside =
      targets === 'unknown'
        ? []
        : targets.flatMap(({ kind, realPath }) => (kind === 'write' && isPathInside(folder, realPath) ? realPath : []))
    if (inside.length === 0) return
    await this.#attempt(sessionId, 'An ignored file could not be kept', async (workspace) => {
      const held = await workspace.findHeld(inside)
      for (const path of inside) if (!held.has(path)) this.#ignoredOf(sessionId).remember(path, this.#needs.now())
    })
  }

  async list(sessionId: string): Promise<CheckpointSummary[]> {
    await this.#work.get(sessionId)
    const { messages, history } = await this.#read(sessionId)
    const openings = messages.flatMap((message, index) => (opensTurn(message) ? [{ message, index }] : []))
    return history.flatMap(({ runCount, ref, createdAt }) => {
      const next = openings[runCount]
      const messageIndex = openings[runCount - 1]?.index
      return next ? { runCount, ref, createdAt, messageIndex, ...describeMessage(next.message) } : []
    })
  }

  /** How the files differ now from a checkpoint. */
  async compare(sessionId: string, runCount: number): Promise<WorkspaceDiffEntry[]> {
    return this.#enqueue(sessionId, async (workspace) => {
      const { history, hasMoved } = await this.#read(sessionId)
      const checkpoint = requireCheckpoint(findCheckpointForRun(history, runCount), hasMoved)
      const tree = await workspace.capture()
      const { files, tooLarge } = await compare(workspace, tree, checkpoint, history)
      const [then = {}] = await workspace.readLeftOut([checkpoint.ref])
      const differing = new Map(
        (await workspace.listChanges(checkpoint.ref, tree)).map((change) => [change.path, change]),
      )
      const isThere = (path: string, side: 'left' | 'right') =>
        (side === 'left' ? then : workspace.leftOut)[path] !== undefined || differing.get(path)?.[side] !== undefined
      return buildWorkspaceDiff(workspace, {
        folder: this.#needs.sessions.resolveFolder(sessionId),
        // A change of its mode alone leaves a file as it was.
        changes: files.flatMap((path) => differing.get(path) ?? []).filter(({ left, right }) => left !== right),
        large: tooLarge.map((path) => ({
          path,
          leftExists: isThere(path, 'left'),
          rightExists: isThere(path, 'right'),
        })),
      })
    })
  }

  /**
   * Puts the files back alone: all of them or some, relative to the session's folder. `follow` runs afterwards. When it
   * fails, the files are as before.
   */
  async restore(
    sessionId: string,
    runCount: number,
    paths?: readonly string[],
    follow?: () => Promise<void>,
  ): Promise<void> {
    const wanted = paths && this.#confine(sessionId, paths)
    await this.#atRest(sessionId, async (workspace) => {
      const { history, hasMoved } = await this.#read(sessionId)
      const checkpoint = requireCheckpoint(findCheckpointForRun(history, runCount), hasMoved)
      const tree = await workspace.capture()
      const { files, spared } = await compare(workspace, tree, checkpoint, history)
      const kept = wanted ? [...spared, ...files.filter((path) => !wanted.has(path))] : spared
      const target = await this.#keepTarget(workspace, { ref: checkpoint.ref, tree, kept })
      const before = await workspace.keep(tree, `${this.#needs.now()}-before-restore`)
      await replaceFiles(workspace, tree, { before, target }, follow)
      if (!this.#needs.isElsewhere) await workspace.keep(await workspace.capture(), TURN_END, AGENT_END)
    })
  }

  async previewRewind(sessionId: string, runCount: number, kept?: KeptState): Promise<RewindReport> {
    this.#needs.sessions.requireRest(sessionId)
    return this.#enqueue(
      sessionId,
      async (workspace) => (await this.#prepareRewind(workspace, sessionId, runCount, kept)).report,
    )
  }

  /**
   * Like `previewRewind`, with the texts of the files and what else the undo would change. Fails where there is nothing to
   * take back.
   */
  async describeRewind(sessionId: string, runCount: number, kept: KeptState = { state: {} }): Promise<RewindPreview> {
    this.#needs.sessions.requireRest(sessionId)
    return this.#enqueue(sessionId, async (workspace) => {
      const prepared = await this.#prepareRewind(workspace, sessionId, runCount, kept)
      const { checkpoint, messages, tree } = prepared
      const { effects, ...report } = prepared.report
      if (!checkpoint || !effects) throw new CheckpointError(`No turn has come after run ${runCount}`, 'missing')
      const { ref, createdAt, kind, messageId } = checkpoint
      const restored = new Set(report.filesRestored)
      const changes = await workspace.listChanges(ref, tree)
      const turnEnd = await workspace.find(TURN_END)
      return {
        ...report,
        checkpoint: { ref, createdAt, runCount: checkpoint.runCount, kind },
        target: {
          runId: nameRun(sessionId, checkpoint.runCount),
          messageId,
          messageIndex: messages.findIndex(({ id }) => id === messageId),
        },
        workspace: {
          ...(await workspace.describeRepository()),
          dirtyPaths: turnEnd === undefined ? [] : await workspace.listDifferences(turnEnd, tree),
          diffs: await buildWorkspaceDiff(workspace, {
            folder: this.#needs.sessions.resolveFolder(sessionId),
            changes: changes.filter(({ path }) => restored.has(path)),
            large: [],
          }),
        },
        transcript: describeTranscript(messages, report.messagesRemoved),
        effects,
      }
    })
  }

  /**
   * Takes back what came after a checkpoint, in the files and in the conversation. A caller that keeps more of the session applies
   * the effects that it is told of with `nextRewindState`.
   */
  async rewind(
    sessionId: string,
    runCount: number,
    keptState?: KeptState,
    journal?: RewindJournal,
  ): Promise<RewindReport> {
    return this.#atRest(sessionId, async (workspace) => {
      const { report, tree, checkpoint, kept } = await this.#prepareRewind(workspace, sessionId, runCount, keptState)
      requireUnblocked(report)
      if (!checkpoint) return report
      const startedAt = this.#needs.now()
      const before = await workspace.keep(tree, `${startedAt}-before-undo`)
      const { ref, messageId, left = ref } = checkpoint
      const target = await this.#keepTarget(workspace, { ref, tree, kept })
      const plan = { before, target, messageId, left, since: checkpoint.createdAt }
      const run = nameRun(sessionId, checkpoint.runCount)
      const following = journal ?? this.#journalOf(sessionId)
      following.begin({ sessionId: run, startedAt, phase: 'files', plan })
      try {
        await this.#applyRewind(workspace, sessionId, tree, plan, following)
      } catch (error) {
        // The session's own stays, so that the undo can be tried again.
        journal?.rollback()
        throw error
      }
      return report
    })
  }

  findPendingRewind(sessionId: string): PendingRewind {
    const record = this.#journalOf(sessionId).pending()
    return record ? { pending: true, runCount: readRunCount(record), startedAt: record.startedAt } : { pending: false }
  }

  /** Leaves everything as the undo has left it. */
  discardPendingRewind(sessionId: string): void {
    this.#journalOf(sessionId).rollback()
  }

  /** Finishes an undo that was cut short. */
  async resumePendingRewind(sessionId: string): Promise<RewindReport | null> {
    return this.#atRest(sessionId, async (workspace) => {
      const record = this.#journalOf(sessionId).pending()
      if (!record) return null
      const { plan } = record
      if (!plan || readRunCount(record) === undefined) {
        throw new CheckpointError('El diario de rewind esta corrupto: no se puede retomar', 'damagedJournal')
      }
      const { messages } = await this.#read(sessionId)
      await workspace.convert([plan.before, plan.target, plan.left ?? []].flat())
      const tree = await workspace.capture()
      const isDirty = await isChangedByOthers(workspace, plan, tree)
      const report: RewindReport = {
        messagesRemoved: countFrom(messages, plan.messageId),
        filesRestored: await workspace.listDifferences(tree, plan.target),
        ignoredFiles: this.#listIgnored(sessionId, plan.since),
        blockedReasons: isDirty ? ['workspace_dirty'] : [],
      }
      requireUnblocked(report)
      await this.#applyRewind(workspace, sessionId, tree, plan)
      return report
    })
  }

  async delete(sessionId: string, folders: readonly string[]): Promise<void> {
    await this.#work.get(sessionId)
    const all = new Set([...folders, ...(await listFolders(this.#locate(sessionId)))])
    for (const folder of all) await deleteCheckpointRefs(folder, sessionId)
    await rm(this.#locate(sessionId), { recursive: true, force: true })
  }

  /** Resolves when nothing is written any more. */
  async settle(): Promise<void> {
    await Promise.all(this.#work.values())
  }

  async #prepareRewind(workspace: WorkspaceHistory, sessionId: string, runCount: number, state?: KeptState) {
    const { messages, history, hasMoved } = await this.#read(sessionId)
    const isLatest = runCount >= messages.filter(opensTurn).length
    const checkpoint = isLatest ? undefined : requireCheckpoint(findCheckpointForRun(history, runCount), hasMoved)
    const tree = await workspace.capture()
    const { files, spared, tooLarge } = checkpoint
      ? await compare(workspace, tree, checkpoint, history)
      : { files: [], spared: [], tooLarge: [] }
    const changes =
      checkpoint && files.length > 0 ? await divideChanges(workspace, tree, checkpoint, history) : undefined
    const isKept = (path: string) => changes?.own.has(path) === true && !changes.ofTurns.has(path)
    const { kept = [], restored = [] } = Object.groupBy(files, (path) => (isKept(path) ? 'kept' : 'restored'))
    const shared = restored.filter((path) => changes?.own.has(path))
    const ignoredFiles = this.#listIgnored(sessionId, checkpoint?.createdAt)
    const effects = state && deriveRewindEffects(state, checkpoint?.runCount ?? runCount)
    const blockedReasons: RewindReport['blockedReasons'] = (await workspace.isAt(TURN_END, tree))
      ? []
      : ['workspace_dirty']
    if (effects && needsDecision(effects)) blockedReasons.push('team_memory_decision_required')
    const report: RewindReport = {
      messagesRemoved: checkpoint ? countFrom(messages, checkpoint.messageId) : 0,
      filesRestored: restored,
      ...(kept.length > 0 && { filesKept: kept }),
      ...(shared.length > 0 && { filesShared: shared }),
      ...(ignoredFiles && { ignoredFiles }),
      ...(tooLarge.length > 0 && { filesTooLarge: tooLarge }),
      blockedReasons,
      ...(effects && { effects }),
    }
    return { report, tree, checkpoint, messages, kept: [...spared, ...kept] }
  }

  #confine(sessionId: string, paths: readonly string[]): Set<string> {
    const folder = this.#needs.sessions.resolveFolder(sessionId)
    const outside = paths.find((path) => !isPathInside(folder, resolve(folder, path)))
    if (outside !== undefined) throw new Error(`Checkpoint restore path escapes workspace: ${outside}`)
    return new Set(paths.map((path) => toSlashes(relative(folder, resolve(folder, path)))))
  }

  /** What an undo does to files that git ignores. Nothing when agents have edited none. */
  #listIgnored(sessionId: string, since = Infinity): RewindReport['ignoredFiles'] {
    const folder = resolveRealPath(this.#needs.sessions.resolveFolder(sessionId))
    const undone = this.#ignoredOf(sessionId).findUndone(since)
    if (undone.length === 0) return undefined
    const list = (isKept: boolean) =>
      undone.flatMap((file) => (file.isKept === isKept ? toSlashes(relative(folder, file.path)) : []))
    return { restored: list(false), kept: list(true) }
  }

  /** A state to go back to, in which some files stay as they are now. */
  async #keepTarget(
    workspace: WorkspaceHistory,
    { ref, tree, kept }: { ref: string; tree: string; kept: readonly string[] },
  ): Promise<string> {
    if (kept.length === 0) return ref
    return workspace.keep(await workspace.mix(ref, tree, kept), `${this.#needs.now()}-target`)
  }

  async #applyRewind(
    workspace: WorkspaceHistory,
    sessionId: string,
    tree: string,
    plan: RewindPlan,
    journal: RewindJournal = this.#journalOf(sessionId),
  ): Promise<void> {
    await replaceFiles(workspace, tree, plan, async () => {
      journal.mark('conversation')
      const { messages } = await this.#read(sessionId)
      const { messageId } = plan
      if (countFrom(messages, messageId) > 0) await this.#needs.sessions.cutConversation(sessionId, messageId)
    })
    if (plan.since !== undefined) this.#ignoredOf(sessionId).undo(plan.since)
    const end = await workspace.capture()
    await workspace.keep(end, TURN_END)
    await workspace.keep(plan.left === undefined ? end : `${plan.left}^{tree}`, AGENT_END)
    journal.commit()
  }

  /** The conversation, and the checkpoints since the session has come to its folder. */
  async #read(sessionId: string) {
    const { engine, sessions } = this.#needs
    const messages = await sessions.readMessages(sessionId)
    const session = await engine.get(sessionId)
    const all = readCheckpoints(session?.metadata, messages)
    const folder = sessions.resolveFolder(sessionId)
    const move = all.findLastIndex((entry) => entry.folder !== undefined && entry.folder !== folder)
    const since = all.slice(move + 1)
    const kept = await this.#openWorkspace(sessionId).findKept(
      since.flatMap((entry) => (entry.folder === undefined ? entry.ref : [])),
    )
    const history = since.filter((entry) => entry.folder !== undefined || kept.has(entry.ref))
    return { messages, history, hasMoved: history.length < all.length }
  }

  #openWorkspace(sessionId: string): WorkspaceHistory {
    const folder = this.#needs.sessions.resolveFolder(sessionId)
    return new WorkspaceHistory({ folder, sessionId, root: this.#locate(sessionId) })
  }

  /** Works with the files while no agent and no other undo does. */
  #atRest<T>(sessionId: string, work: (workspace: WorkspaceHistory) => Promise<T>): Promise<T> {
    return this.#needs.sessions.change(sessionId, () => {
      this.#needs.sessions.requireRest(sessionId)
      return this.#enqueue(sessionId, (workspace) =>
        workspace.whileAlone(() => {
          this.#needs.sessions.requireRest(sessionId)
          return work(workspace)
        }),
      )
    })
  }

  /**
   * Enqueues work whose failure is only logged. Folders outside of any repository have no checkpoints, and deleted sessions
   * need none, so there it is not even that.
   */
  #attempt(sessionId: string, failure: string, work: (workspace: WorkspaceHistory) => Promise<void>): Promise<void> {
    return this.#enqueue(sessionId, work).catch(async (error: unknown) => {
      if (isWithoutRepository(error) || !(await this.#needs.sessions.isKnown(sessionId))) return
      leveledLog(this.#needs.logger, 'error', failure, { err: error, sessionId })
    })
  }

  /** Does one thing at a time with the files of a session. */
  #enqueue<T>(sessionId: string, work: (workspace: WorkspaceHistory) => Promise<T>): Promise<T> {
    const result = (this.#work.get(sessionId) ?? Promise.resolve()).then(async () => {
      const workspace = this.#openWorkspace(sessionId)
      if (!(await workspace.isAvailable()))
        throw new CheckpointError('The folder of this session is no git repository.', 'noRepository')
      await workspace.takeOver(TURN_END, AGENT_END)
      return work(workspace)
    })
    const settled = result.then(doNothing, doNothing)
    this.#work.set(sessionId, settled)
    void settled.then(() => this.#work.get(sessionId) === settled && this.#work.delete(sessionId))
    return result
  }

  #ignoredOf(sessionId: string): IgnoredFiles {
    return new IgnoredFiles(join(this.#locate(sessionId), 'ignored.json'))
  }

  #journalOf(sessionId: string): FileRewindJournal {
    return new FileRewindJournal(join(this.#locate(sessionId), 'rewind.json'))
  }

  #locate(sessionId: string): string {
    return join(this.#needs.dataDir, 'checkpoints', assertSafeSessionId(sessionId))
  }
}

const doNothing = () => undefined

function isWithoutRepository(error: unknown): boolean {
  return error instanceof CheckpointError && error.code === 'noRepository'
}

function requireCheckpoint(checkpoint: CheckpointEntry | undefined, hasMoved: boolean): CheckpointEntry {
  if (checkpoint) return checkpoint
  if (hasMoved) {
    throw new CheckpointError('The session worked in another folder before that message.', 'otherFolder')
  }
  throw new CheckpointError('No checkpoint exists at or before the requested run', 'missing')
}

/**
 * What differs between the files as they are and a checkpoint, without what that has not kept: files that git ignored, and
 * those that were too large then or since.
 */
async function compare(
  workspace: WorkspaceHistory,
  tree: string,
  checkpoint: CheckpointEntry,
  history: readonly CheckpointEntry[],
) {
  const { ref } = checkpoint
  const since = history.slice(history.indexOf(checkpoint))
  await workspace.convert(since.flatMap((entry) => [entry.ref, entry.left ?? []].flat()))
  const differences = await workspace.listDifferences(tree, ref)
  const added = await workspace.listDifferences(ref, tree, { added: true })
  const ignored = workspace.holdsAllFiles ? await workspace.listLeftOut(ref, added) : added
  const now = workspace.leftOut
  const [then = {}, ...later] = await workspace.readLeftOut(since.map((entry) => entry.ref))
  const large = new Set([then, ...later, now].flatMap((leftOut) => Object.keys(leftOut)))
  const changed = new Set(differences)
  const spared = new Set([...ignored, ...differences.filter((path) => large.has(path))])
  return {
    files: differences.filter((path) => !spared.has(path)),
    spared: [...spared],
    tooLarge: [...large].filter((path) => then[path] !== now[path] || changed.has(path)).toSorted(),
  }
}

/** The files that somebody has changed between the turns since a checkpoint, and those that turns have. */
async function divideChanges(
  workspace: WorkspaceHistory,
  tree: string,
  checkpoint: CheckpointEntry,
  history: readonly CheckpointEntry[],
) {
  const later = history.slice(history.indexOf(checkpoint) + 1)
  const pauses = later.flatMap(({ left, ref }) => (left === undefined ? [] : { left, end: ref }))
  const agentEnd = await workspace.find(AGENT_END)
  if (agentEnd !== undefined) pauses.push({ left: agentEnd, end: tree })
  const own = new Set<string>()
  const ofTurns = new Set<string>()
  let start = checkpoint.ref
  for (const { left, end } of pauses) {
    for (const path of await workspace.listDifferences(start, left)) ofTurns.add(path)
    for (const path of await workspace.listDifferences(left, end)) own.add(path)
    start = end
  }
  return { own, ofTurns }
}

function requireUnblocked({ blockedReasons }: RewindReport): void {
  if (blockedReasons.length === 0) return
  throw new CheckpointError(`No se puede deshacer: ${blockedReasons.join(', ')}`, 'blocked')
}

/** How many messages there are from one on. */
function countFrom(messages: readonly ProviderMessage[], messageId: string): number {
  const place = messages.findIndex(({ id }) => id === messageId)
  return place === -1 ? 0 : messages.length - place
}

function describeMessage({
  content,
  metadata,
}: ProviderMessage): Pick<CheckpointSummary, 'label' | 'labelValues' | 'nextMessage'> {
  const texts =
    typeof content === 'string' ? [content] : content.flatMap((block) => (block.type === 'text' ? block.text : []))
  const label = metadata?.kind === 'application' ? String(metadata.label) : undefined
  const text = texts.join(' ')
  const { text: written } = parseAttachmentContext(text) ?? { text }
  return { nextMessage: written.trim().slice(0, 200), label, labelValues: metadata?.labelValues }
}
