import { createSessionId, deepFreeze, type SessionStatus } from '@loomdesk/engine-shared'
import type { CoreSessionService, EngineSessionRecord } from '../sessions/index.ts'
import {
  cloneContext,
  makeChildSessionId,
  type ParentSession,
  readSideQuestion,
  requireText,
  resolvePermissions,
  resolveRun,
  resolveWorkspace,
  SIDE_QUESTION_METADATA_KEY,
  type SideQuestionFork,
  type SideQuestionInput,
  type StoredSideQuestionFork,
} from './sideQuestionFork.ts'

type Awaitable<T> = T | Promise<T>

/** Where the sessions are kept. */
export interface SideQuestionStore {
  get(sessionId: string): Awaitable<(ParentSession & Pick<EngineSessionRecord, 'metadata'>) | undefined>
  create(record: EngineSessionRecord): Awaitable<unknown>
  updateStatus(sessionId: string, status: SessionStatus, exitCode: number): Awaitable<unknown>
}

/** For the sessions that the engine itself keeps. */
export function createSideQuestionStore(
  service: Pick<CoreSessionService, 'createSession' | 'getSession' | 'updateSessionStatus'>,
): SideQuestionStore {
  return {
    get: (sessionId) => service.getSession(sessionId),
    create: (record) => service.createSession(record),
    updateStatus: (sessionId, status, exitCode) => service.updateSessionStatus(sessionId, status, exitCode),
  }
}

/** What comes back to the conversation. */
export interface SideQuestionResult {
  kind: 'side-question-result'
  resultId: string
  childSessionId: string
  parentSessionId: string
  anchorMessageId: string
  status: SessionStatus
  answer?: string
  error?: string
  completedAt: string
}

interface SideQuestionPublisher {
  /** Settles when the card cannot be lost any more. */
  publish(card: SideQuestionResult): Promise<void>
}

interface Mailbox {
  send(message: {
    sourceSessionId: string
    targetSessionId: string
    correlationId: string
    text: string
  }): Awaitable<unknown>
}

/**
 * Asks something beside a conversation, in a session that is stored and has not run yet. It never gets more than its parent
 * has, also when it is started.
 */
export async function createSideQuestionFork(
  store: SideQuestionStore,
  input: SideQuestionInput,
): Promise<SideQuestionFork> {
  const parent = await store.get(input.parentSessionId)
  if (!parent) throw new Error(`Unknown parent session: ${input.parentSessionId}`)
  const { question, anchorMessageId, now: createdAt = new Date().toISOString(), remote } = input
  requireText(question, 'question', 20_000)
  requireText(remote.deviceId, 'remote.deviceId', 200)
  const context = cloneContext(input, createdAt)
  const run = resolveRun(parent, input.run)
  const childSessionId = input.childSessionId ?? makeChildSessionId(parent.sessionId)
  if (await store.get(childSessionId)) throw new Error(`Session already exists: ${childSessionId}`)

  const forkId = createSessionId('side-fork-')
  // Nobody would remove the copy that it may make if anything was refused afterwards.
  const workspace = await resolveWorkspace(parent, input, forkId)
  const fork: SideQuestionFork = {
    forkId,
    childSessionId,
    parentSessionId: parent.sessionId,
    anchorMessageId,
    question,
    context,
    workspace,
    run,
    permissions: resolvePermissions(parent, input.permissions, workspace),
    remote: { deviceId: remote.deviceId, allowedSessionIds: [childSessionId], selectedSessionId: childSessionId },
    createdAt,
    archived: false,
  }
  await store.create(buildRecord(parent, fork))
  return fork
}

function buildRecord(parent: ParentSession, fork: SideQuestionFork): EngineSessionRecord {
  const { childSessionId, forkId, createdAt, run, workspace, permissions, question } = fork
  return {
    sessionId: childSessionId,
    source: 'side-question',
    pid: 0,
    startedAt: createdAt,
    updatedAt: createdAt,
    endedAt: null,
    exitCode: null,
    status: 'idle',
    interactive: true,
    provider: run.providerId,
    model: run.modelId,
    cwd: workspace.workspaceRoot,
    workspaceRoot: workspace.workspaceRoot,
    enableTools: permissions.allowTools,
    enableSpawn: permissions.allowSpawn,
    enableSquads: permissions.allowSquads,
    parentSessionId: parent.sessionId,
    parentAgentId: 'side-question',
    agentId: forkId,
    conversationId: forkId,
    isSubagent: true,
    prompt: question,
    metadata: { [SIDE_QUESTION_METADATA_KEY]: { version: 1, ...fork } },
    hookPath: '',
  }
}

/** Answers nothing for a session that is no side question. */
export async function readSideQuestionFork(
  store: Pick<SideQuestionStore, 'get'>,
  childSessionId: string,
): Promise<StoredSideQuestionFork | undefined> {
  return deepFreeze(readSideQuestion((await store.get(childSessionId))?.metadata))
}

/** Hands the card to the conversation as a message of the session that has answered. */
export function createSideQuestionMailboxPublisher(mailbox: Mailbox): SideQuestionPublisher {
  return {
    async publish(card) {
      await mailbox.send({
        sourceSessionId: card.childSessionId,
        targetSessionId: card.parentSessionId,
        correlationId: `side-question:${card.resultId}`,
        text: JSON.stringify(card),
      })
    },
  }
}

/** Ends a side question. Where its card could not be published, it has not ended, and can be completed again. */
export async function completeSideQuestionFork(
  store: Pick<SideQuestionStore, 'get' | 'updateStatus'>,
  publisher: SideQuestionPublisher,
  {
    childSessionId,
    status,
    answer,
    error,
    completedAt = new Date().toISOString(),
  }: Pick<SideQuestionResult, 'answer' | 'childSessionId' | 'error' | 'status'> & { completedAt?: string },
): Promise<SideQuestionResult> {
  const fork = await readSideQuestionFork(store, childSessionId)
  if (!fork) throw new Error(`Unknown side-question fork: ${childSessionId}`)
  const card: SideQuestionResult = {
    kind: 'side-question-result',
    resultId: createSessionId('side-result-'),
    childSessionId,
    parentSessionId: fork.parentSessionId,
    anchorMessageId: fork.anchorMessageId,
    status,
    ...(answer !== undefined && { answer }),
    ...(error !== undefined && { error }),
    completedAt,
  }
  await publisher.publish(card)
  await store.updateStatus(childSessionId, status, status === 'failed' ? 1 : 0)
  return card
}
