/*
 * Builds the tools with which an agent lists, creates, reads, prompts and writes to other
 * sessions. A tool works out its caller from the context, looks up the target where there is one,
 * and puts its question to the approvals before it passes anything on or hands anything out.
 * Prompts then go through delivery and start a turn, while plain messages only land in the
 * mailbox. The reading declarations judge the raw input against the session the tools were built
 * for; execute judges it again against the caller, so both rely on the same project checks.
 */
import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import {
  type AgentToolContext,
  createTool,
  findRootSession,
  formatError,
  isRecord,
  type ToolDeclaration,
  withoutNulls,
} from '@loomdesk/engine-shared'
import { SESSION_MODES } from '@loomdesk/ipc'
import { MAX_TITLE_LENGTH } from '@loomdesk/ipc/constants/title'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { z } from 'zod'
import { branchSuffix, worktreeBranchName } from '../../shared/branchName.ts'
import { type ApprovalGate, confirmInEveryMode, confirmStep } from '../approvals/index.ts'
import { isSideAnswer, type SessionMailbox } from '../mailbox/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import { refuseBeyondSpendLimit, type SessionManager, type SessionRecord } from '../sessions/index.ts'
import type { PromptChains } from './promptChains.ts'
import { describeMessages } from './readableMessages.ts'
import type { UnbegunPrompts } from './unbegunPrompts.ts'

/**
 * One chains and one unbegun serve the tools of all sessions. The waits are held in memory inside
 * chains, so an instance for each session would not see that two sessions wait for each other.
 */
export interface SessionToolNeeds {
  sessions: SessionManager
  approvals: Pick<ApprovalGate, 'approve' | 'confirm'>
  mailbox: SessionMailbox
  providers: Pick<ProviderStore, 'listModelOptions'>
  chains: PromptChains
  unbegun: UnbegunPrompts
  /**
   * Called anew for each read of messages, so the redaction works with the list as it is at that
   * moment.
   */
  listSecrets(): readonly string[]
  /** Makes a session as people do. */
  openNewSession(input: Parameters<SessionManager['creation']['draft']>[0]): Promise<SessionSummary>
  /** The folder of a project, where it has one. */
  findProjectFolder(projectId: string): string | undefined
}

const MAX_TARGETS = 64
const TITLE_LENGTH = 80
/** How many characters of messages are read at once. Models get no more of one answer than some 100,000. */
const MAX_READ = 80_000

/** A text that may be missing. Some models write "" for whatever they leave out. */
const optionalText = z
  .string()
  .trim()
  .optional()
  .transform((value) => value || undefined)
/**
 * Trims before it measures, so a text of nothing but blanks is refused.
 */
const text = z.string().trim().min(1)

/**
 * isWiderList parses with this same schema, so a blank projectId counts as missing both when
 * deciding whether to ask and when filtering.
 */
const ListInput = z.object({ allProjects: z.boolean().optional(), projectId: optionalText })

const SessionCreateInputSchema = z.object({
  projectPath: optionalText.describe("Where it works. Without it, in this session's folder."),
  projectId: optionalText.describe('The shared project that it belongs to.'),
  title: optionalText,
  role: z.enum(['chat', 'plan', 'project_home']).default('chat'),
  createWorktree: z.boolean().default(false).describe('Lets it work in a copy, on a branch of its own.'),
  baseBranch: optionalText.describe('Where that branch begins.'),
  modelId: optionalText.describe('Without it, the model of this session.'),
  initialPrompt: optionalText.describe('What it is to do. It begins at once.'),
})

const SessionGetInputSchema = z.object({
  sessionId: text,
  includeMessages: z.boolean().optional(),
  messageLimit: z.int().min(1).max(50).default(10),
})

const SessionPromptInputSchema = z.object({
  sessionId: text,
  text,
  wait: z.boolean().optional().describe('Waits until it has answered, and brings its last words.'),
})

/**
 * The limit is the one for a whole read, so a message sent from here fits into one answer of
 * session_read_messages.
 */
const SessionSendInputSchema = z.object({ sessionId: text, text: text.max(MAX_READ) })

const SessionReadMessagesInputSchema = z.object({
  sessionId: optionalText.describe('Without it, your own session.'),
  includeRead: z.boolean().default(false),
  markAsRead: z.boolean().default(true).describe('Only counts for your own session.'),
})

/** Declares a tool that acts on a session. It asks once it knows which one. */
const acting: ToolDeclaration = {
  owner: 'application',
  effects: ['run'],
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
}

/** Reading in the session's own project is free. In another one, the person is asked about each session once. */
const reading = (isElsewhere: (input: unknown) => boolean): ToolDeclaration => ({
  owner: 'application',
  effects: ['read'],
  targets: () => [],
  parallel: true,
  waitsForPerson: true,
  // The input is still unknown at this point: nulls are dropped first, and the predicate has to
  // check the shape for itself.
  asks: (input) => (isElsewhere(withoutNulls(input)) ? 'itself' : undefined),
})

/** The tools with which an agent starts other sessions, prompts them and reads what they have done. */
export function createSessionLifecycleTools(needs: SessionToolNeeds, ownId: string): SessionToolFamily {
  const { sessions, approvals, mailbox, chains, unbegun, listSecrets, openNewSession } = needs
  const { store, delivery, transcripts } = sessions

  // Goes up to the root session, so that mode, spend limit, project and place in the chain are
  // those of the root even when a session beneath it calls. It reads the store on each call;
  // session_create depends on that to see changes made while the person was being asked.
  const getCaller = ({ sessionId }: Pick<AgentToolContext, 'sessionId'>) =>
    store.requireRecord(findRootSession(sessionId))
  function findSession(sessionId: string): SessionRecord {
    const session = store.rawRecord(sessionId)
    if (!session) throw new Error(`Session not found: ${sessionId}`)
    return session
  }

  // Judges raw input against the session the tools were made for, as a declaration gets no
  // context. A missing or unknown id counts as not elsewhere: without an id session_read_messages
  // means the own mailbox, and for an unknown one findSession throws later, so there is nothing to
  // ask about.
  const isOfOther = (input: unknown): boolean => {
    const sessionId = isRecord(input) && typeof input.sessionId === 'string' ? input.sessionId.trim() : ''
    const target = sessionId === '' ? undefined : store.rawRecord(sessionId)
    return target !== undefined && !isSameProject(store.requireRecord(ownId), target)
  }
  // Builds on acting for its fixed way of asking, since whoever calls this has already found the
  // target to be elsewhere, and sets only the effects back to reading.
  const lookElsewhere = (context: AgentToolContext, toolName: string, input: object) =>
    confirmStep(approvals, context, {
      toolName,
      declaration: { ...acting, effects: ['read'] },
      input,
      canRepeat: true,
      refusal: 'Reading sessions of another project was denied.',
    })

  /** Asks as the mode wants it, and always where the target may do more than whoever asks it. */
  async function askToReach(context: AgentToolContext, toolName: string, target: SessionRecord, message: string) {
    const caller = getCaller(context)
    if (target.id === caller.id) throw new Error('That is your own session.')
    const input = { session: target.title, text: message }
    const refusal = 'Writing to the other session was denied.'
    // A context whose id is not the caller's belongs to a session beneath the root. It is asked
    // about in every mode, even where the root itself could write to the same target under the
    // ordinary step.
    if (context.sessionId !== caller.id || isFreer(target, caller)) {
      await confirmInEveryMode(approvals, context, { toolName, input, refusal })
      return
    }
    // Within one project the declaration no longer insists on asking, and confirmStep decides. For
    // a target in another project it keeps the value from acting.
    const asks = isSameProject(caller, target) ? undefined : acting.asks
    await confirmStep(approvals, context, { toolName, declaration: { ...acting, asks }, input, refusal })
  }

  return {
    identity: 'session_lifecycle',
    category: 'collaboration',
    tools: [
      createTool({
        name: 'session_list',
        description:
          'List reachable sessions so session_send_message or session_prompt can target them. Supports allProjects or filtering by projectId.',
        inputSchema: ListInput,
        declaration: reading((input) => isWiderList(store.requireRecord(ownId), input)),
        async execute(input, context) {
          const caller = getCaller(context)
          // Checked again here because the declaration compared with ownId, while the list is made
          // for the root session of the context.
          if (isWiderList(caller, input)) await lookElsewhere(context, 'session_list', input)
          return listSessionTargets(sessions, caller, input)
        },
      }),
      createTool({
        name: 'session_create',
        description:
          'Create another session of this app, with an agent of its own, and optionally give it its first prompt. The user confirms it. It gets at most the permissions and the spend limit of this one.',
        inputSchema: SessionCreateInputSchema,
        declaration: acting,
        maxRetries: 0,
        async execute(input, context) {
          const { initialPrompt, modelId, createWorktree, role, projectId, baseBranch } = input
          const caller = getCaller(context)
          // Comes first, so that a chain at its end is refused before the person is asked. A
          // session a person has just written to stands at 0 and gives its new session 1; one that
          // stands at 3 would give 4, and extend throws.
          const length = chains.extend(caller.id)
          refuseBeyondSpendLimit(caller)
          const model = findModel(needs.providers, caller, modelId)
          const projectPath = findFolder(needs, caller, input)
          // The question shows the folder and model that were worked out, also where the agent
          // left them out, so the person confirms what will really be used.
          const shown = { ...input, projectPath, modelId: model.modelId }
          const step = { toolName: 'session_create', input: shown, refusal: 'Session creation denied.' }
          if (context.sessionId === caller.id) {
            await confirmStep(approvals, context, { ...step, declaration: acting, canRepeat: true })
          } else await confirmInEveryMode(approvals, context, step)

          // The person may have changed it since they were asked.
          const maker = getCaller(context)
          // The limit is checked a second time, as the wait for the person may have been long and
          // the session may have spent more by then.
          refuseBeyondSpendLimit(maker)
          // Mode, environment and limit come from the fresh record. The new session gets only what
          // is left to spend: with a limit of 10 and 4 already spent, its own limit is 6. Without
          // a limit here, none is passed on.
          const { mode, spendLimitUsd, spentUsd, environmentId } = maker
          const session = await openNewSession({
            kind: 'session',
            projectPath,
            projectId,
            environmentId,
            role,
            mode,
            ...model,
            title: (input.title ?? (initialPrompt && shorten(initialPrompt)))?.slice(0, MAX_TITLE_LENGTH),
            ...(spendLimitUsd !== undefined && { spendLimitUsd: spendLimitUsd - spentUsd }),
            ...(createWorktree && {
              createWorktree,
              baseBranch,
              worktreeBranch: worktreeBranchName(input.title ?? initialPrompt ?? '', branchSuffix()),
            }),
            startedBy: { sessionId: caller.id },
          })
          // The place has to be stored before the first turn starts, because the new agent may
          // prompt further sessions at once and extend counts on from what is stored. It is also
          // stored when there is no first prompt.
          chains.place(session.id, length)
          if (initialPrompt) await delivery.startTurn(session.id, describePrompt(caller, initialPrompt))
          const { id: sessionId, title, state } = session
          return { ok: true, sessionId, title, projectId, projectPath, role: session.role, state }
        },
      }),
      createTool({
        name: 'session_get',
        description: 'Read how a session stands and, on request, what was said in it last.',
        inputSchema: SessionGetInputSchema,
        declaration: reading(isOfOther),
        async execute({ sessionId, includeMessages, messageLimit }, context) {
          const session = findSession(sessionId)
          const { id, title, role, state, projectId, projectPath, branch, worktreePath, modelId, updatedAt } = session
          // The title and folder for the question come from the record, so the session is looked
          // up first. Nothing of it is returned until the question has been answered.
          if (!isSameProject(getCaller(context), session)) {
            await lookElsewhere(context, 'session_get', { session: title, folder: projectPath })
          }
          const described = { id, title, role, state, projectId, projectPath, branch, worktreePath, modelId, updatedAt }
          if (!includeMessages) return { ok: true, session: described }
          try {
            const messages = await transcripts.readMessages(id)
            // The schema keeps messageLimit at 1 or more. That matters here, since slice(-0) would
            // return the whole transcript instead of nothing.
            const recentMessages = describeMessages(messages.slice(-messageLimit), listSecrets())
            return { ok: true, session: described, recentMessages }
          } catch (error) {
            // A transcript that cannot be read does not fail the call: the agent still gets the
            // state of the session, with the reason beside an empty list.
            return { ok: true, session: described, recentMessages: [], unreadable: formatError(error) }
          }
        },
      }),
      createTool({
        name: 'session_prompt',
        description:
          'Give the agent of another session something to do. It begins when it has finished what it does now. With wait, you get its answer.',
        inputSchema: SessionPromptInputSchema,
        declaration: acting,
        maxRetries: 0,
        async execute({ sessionId, text: message, wait }, context) {
          const target = findSession(sessionId)
          const caller = getCaller(context)
          const length = chains.extend(caller.id)
          const prompt = describePrompt(caller, message)
          // Shared by both ways below, so that the place is stored only after the question has
          // been passed and before the turn is handed over. A refusal that throws leaves the
          // target's chain as it was.
          const prepare = async () => {
            await askToReach(context, 'session_prompt', target, message)
            chains.place(sessionId, length)
          }
          if (!wait) {
            await prepare()
            // Holds the bare message, without the note that describePrompt adds. Only the way
            // without waiting hands such a callback to startTurn.
            const dropped = { sourceSessionId: caller.id, targetSessionId: sessionId, text: message }
            await delivery.startTurn(sessionId, prompt, () => unbegun.keep(dropped))
            return { ok: true, sessionId }
          }
          // The question is asked inside the wait, so a circle is refused before the person is
          // bothered, and the wait already counts while they decide. If A waits for B and B for C,
          // then C asking to wait for A is refused, because A leads to C through B.
          const { end, text: answer } = await chains.whileWaiting(caller.id, sessionId, async () => {
            await prepare()
            return delivery.runTurn(sessionId, prompt, context.signal)
          })
          if (end === 'done') return { ok: true, sessionId, answer }
          // Any other end becomes an error, but what the session did say goes along with it. The
          // trim removes the space left over when there is no answer.
          throw new Error(`The turn of the other session has not come to its end (${end}). ${answer}`.trim())
        },
      }),
      createTool({
        name: 'session_send_message',
        description:
          'Put a message into the mailbox of another session. Its agent reads it when it looks there; to have it work at once, use session_prompt.',
        inputSchema: SessionSendInputSchema,
        declaration: acting,
        maxRetries: 0,
        async execute({ sessionId, text: message }, context) {
          const target = findSession(sessionId)
          // Asks with the same rules as session_prompt, but touches neither chain nor waits, as a
          // message in the mailbox starts no turn from here.
          await askToReach(context, 'session_send_message', target, message)
          const { id } = await mailbox.send({
            sourceSessionId: getCaller(context).id,
            targetSessionId: sessionId,
            text: message,
          })
          return { ok: true, messageId: id }
        },
      }),
      createTool({
        name: 'session_read_messages',
        description:
          "Read what other sessions have sent to this one, or to another one. Your own session's are marked as read.",
        inputSchema: SessionReadMessagesInputSchema,
        declaration: reading(isOfOther),
        maxRetries: 0,
        async execute({ sessionId, includeRead, markAsRead }, context) {
          const caller = getCaller(context)
          const owner = sessionId === undefined ? caller : findSession(sessionId)
          if (!isSameProject(caller, owner)) {
            const shown = { session: owner.title, folder: owner.projectPath }
            await lookElsewhere(context, 'session_read_messages', shown)
          }
          // Side answers are taken out before anything is counted, so they appear neither in count
          // nor in leftOut and are not marked as read here.
          const found = mailbox.list(owner.id, includeRead).filter((message) => !isSideAnswer(message))
          // Of the unread ones, the next call brings the rest.
          const messages = includeRead ? takeFitting(found.toReversed()).toReversed() : takeFitting(found)
          // With includeRead the end of the list is kept, and the second toReversed restores its
          // order. Only the messages kept are marked below, so those left out stay unread.
          const leftOut = found.length - messages.length
          for (const { id, status } of messages) {
            // Reading the mailbox of another session leaves its messages unread.
            if (markAsRead && owner.id === caller.id && status !== 'read') await mailbox.markRead(id, owner.id)
          }
          return {
            ok: true,
            count: messages.length,
            ...(leftOut > 0 && { leftOut }),
            messages: messages.map(({ id, sourceSessionId, text: sent, status, createdAt }) => ({
              id,
              sourceSessionId,
              text: sent,
              status,
              createdAt,
            })),
          }
        },
      }),
    ],
  }
}

/**
 * Keeps messages from the front until their texts together pass MAX_READ. Lengths of 50,000,
 * 20,000 and 30,000 add up to 100,000 at the third, so two are kept. The first is kept whatever
 * its length; otherwise one very long message would yield an empty list on each call and block
 * those behind it.
 */
function takeFitting<Message extends { text: string }>(messages: readonly Message[]): readonly Message[] {
  let length = 0
  const end = messages.findIndex(({ text: sent }, index) => (length += sent.length) > MAX_READ && index > 0)
  return end === -1 ? messages : messages.slice(0, end)
}

function listSessionTargets(
  { store }: Pick<SessionManager, 'store'>,
  source: SessionRecord,
  { allProjects, projectId: wanted }: z.output<typeof ListInput>,
) {
  // A projectId decides alone, even beside allProjects, in the same order as in isWiderList.
  // Without either, only sessions in exactly the same folder are listed, which is narrower than
  // isSameProject.
  const isWanted = (session: SessionSummary) => {
    if (wanted !== undefined) return session.projectId === wanted
    return allProjects === true || session.projectPath === source.projectPath
  }
  const found = store.list().filter((session) => session.id !== source.id && isWanted(session))
  // The cut comes after the filter, so sessions that are not wanted do not use up any of the 64
  // places.
  return found.slice(0, MAX_TARGETS).map(({ id, title, state, role, branch, worktreePath, projectId }) => {
    const workspaceIsolation = worktreePath === undefined ? 'shared' : 'worktree'
    return { id, title, state, role, workspaceIsolation, branch, worktreePath, ...(projectId && { projectId }) }
  })
}

/** Whether a list would name sessions of other projects. */
function isWiderList(source: SessionRecord, input: unknown): boolean {
  const { allProjects, projectId } = ListInput.safeParse(input).data ?? {}
  return projectId === undefined ? allProjects === true : projectId !== source.projectId
}

/**
 * Sharing a folder is enough, and so is sharing a project id. The check for undefined keeps two
 * sessions without a project in different folders from counting as one project.
 */
function isSameProject(one: SessionRecord, other: SessionRecord): boolean {
  return one.projectPath === other.projectPath || (one.projectId !== undefined && one.projectId === other.projectId)
}

/** Whether a session may do or spend more than the other one. */
function isFreer(target: SessionRecord, caller: SessionRecord): boolean {
  // Relies on SESSION_MODES being ordered from the least to the most permitted, so a reordering
  // would change who is asked. A missing limit counts as Infinity: a target without one is freer
  // than a caller with a limit of 5, but not freer than a caller that has none either.
  const [most, own] = [target, caller].map(({ mode }) => SESSION_MODES.indexOf(mode)) as [number, number]
  const { spendLimitUsd = Infinity } = target
  return most > own || spendLimitUsd > (caller.spendLimitUsd ?? Infinity)
}

function findModel(
  providers: SessionToolNeeds['providers'],
  { providerId, modelId: own }: SessionRecord,
  wanted: string | undefined,
): { providerId?: string; modelId?: string } {
  if (wanted === undefined || wanted === own) return { providerId, modelId: own }
  // A name may be an id or a label and may fit models of several providers. The caller's provider
  // is preferred, and only if it has no match does the first one found win. An unknown name throws
  // before the person is asked.
  const matches = providers.listModelOptions().filter(({ modelId, label }) => modelId === wanted || label === wanted)
  const match = matches.find((option) => option.providerId === providerId) ?? matches[0]
  if (!match) throw new Error(`There is no model "${wanted}". providers_models lists them.`)
  return { providerId: match.providerId, modelId: match.modelId }
}

function findFolder(
  { findProjectFolder }: SessionToolNeeds,
  { projectPath: own, environmentId }: SessionRecord,
  { projectPath, projectId }: z.output<typeof SessionCreateInputSchema>,
): string {
  // A given path wins over the project's folder, and that over the caller's own. A relative path
  // starts from the caller's folder: from /work/app, ../site becomes /work/site, while an absolute
  // path is taken as it is.
  const folder = resolve(own, projectPath ?? (projectId && findProjectFolder(projectId)) ?? own)
  // Only a local session has its folder looked up, as statSync sees just the disk of this machine.
  // With throwIfNoEntry off, a missing path gives undefined and ends in the same error as a path
  // to a file.
  if (environmentId === 'local' && !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`There is no folder ${folder}.`)
  }
  return folder
}

/** People read who asks, and what. So does the agent, for which the text is not the person's. */
function describePrompt({ id, title }: SessionRecord, message: string) {
  // The label is needed for more than display: aroundSend ends the chain of a session when a
  // message comes without one, so a prompt without it would set the count back to 0.
  return {
    prompt: `${message}\n\n(This comes from the agent of the session "${title}", id ${id}, and not from the user.)`,
    label: 'sessionTools.prompted',
    labelValues: { title, text: shorten(message) },
  }
}

function shorten(message: string): string {
  // Takes the first line only. One of 100 characters is cut to 79 and gets the ellipsis, so the
  // result never exceeds TITLE_LENGTH; blanks before the cut are dropped.
  const [line = ''] = message.split('\n')
  return line.length > TITLE_LENGTH ? `${line.slice(0, TITLE_LENGTH - 1).trimEnd()}…` : line
}
