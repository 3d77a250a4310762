/*
 * Turns what a model wants remembered into stored proposals, and a person's answer into a saved
 * memory or a refusal. Raw input is checked by a schema, converted to a payload and handed, with
 * the target folders, to the proposal store, which holds the state. Proposals are listed by
 * project but counted by session, so an answer given in one session still updates the session that
 * proposed. After a change, two broadcasts go out for the session concerned: one says that its
 * proposals changed, the other carries the number still waiting.
 */
import { formatError } from '@loomdesk/engine-shared'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { MemoryProposalSummary } from '@loomdesk/ipc/areas/memory'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import type { MemoryFolders } from './memoryFolders.ts'
import {
  type MemoryPayload,
  type MemoryPlaces,
  type MemoryProposal,
  MemoryProposalStore,
} from './memoryProposalStore.ts'
import { type RememberingSession, toProjectKey } from './projectNotes.ts'
import { MEMORY_TYPES } from './saveMemory.ts'
import { toSlug } from '../../shared/slug.ts'
import { TEAM_ENTRY_KINDS } from './teamEntries.ts'
import { resolveTeamMemoryDir } from './teamFiles.ts'

/**
 * Trimming comes before the length check, so a string of nothing but spaces is refused as empty.
 */
const text = z.string().trim().min(1)

/** What a model would remember, as it writes it. */
const ProposedMemory = z.union([
  z.object({ team: z.enum(TEAM_ENTRY_KINDS), subject: text, topic: z.string().trim().optional(), text }),
  z.object({ name: z.string(), description: text, type: z.enum(MEMORY_TYPES).catch('project'), text }),
])

const INSTRUCTIONS = `a list, mostly empty, of at most 2 things that will still matter in other sessions of this project and that neither its files nor the account tell, each {"name": "<short-kebab-case-slug>", "description": "<one sentence>", "type": "user" | "feedback" | "project" | "reference", "text": "<the fact, and why it is so>"}`

/**
 * Begins with a full stop because it is appended directly to the text above. The kinds come from
 * the same constant that the schema checks, so the prompt cannot offer one that the parser
 * refuses.
 */
const TEAM_INSTRUCTIONS = `. What a person has decided or promised to the whole team is written {"team": ${TEAM_ENTRY_KINDS.map((kind) => `"${kind}"`).join(' | ')}, "subject": "<that person's name>", "topic": "<its subject in one or two words>", "text": "<what they said>"}; leave it out when you do not know the name`

interface Needs extends Pick<ServiceBase, 'broadcast' | 'dataDir' | 'log' | 'now'> {
  folders: MemoryFolders
  getSession: (sessionId: string) => RememberingSession
}

type Origin = Pick<MemoryProposal, 'projectId' | 'sessionId'>

/**
 * The person's wording, which replaces the proposed one. A description belongs to an individual
 * memory, a subject to a team entry.
 */
interface Answer {
  description?: string | undefined
  subject?: string | undefined
  text: string
  confirmSensitive?: boolean | undefined
}

/** Takes what agents would like to remember, and asks the person. */
export class MemoryProposals {
  readonly #needs: Needs
  readonly #store: MemoryProposalStore

  constructor(needs: Needs) {
    this.#needs = needs
    this.#store = new MemoryProposalStore(needs)
  }

  /** Tells a model what to propose, and how. */
  describeFor({ projectPath }: RememberingSession): string {
    // The same folder test decides in propose whether team entries are taken, so a model is not
    // taught a form that would then be dropped.
    return this.#needs.folders.resolveTeamDir(projectPath) ? INSTRUCTIONS + TEAM_INSTRUCTIONS : INSTRUCTIONS
  }

  /** What cannot be proposed is left out. The log says why, and nothing of it. */
  async propose(sessionId: string, turnId: string, memories: readonly unknown[]): Promise<void> {
    const { folders, getSession, log } = this.#needs
    const session = getSession(sessionId)
    const draft = { sessionId, turnId, projectId: toProjectKey(session) }
    const hasTeam = folders.resolveTeamDir(session.projectPath) !== undefined
    let count = 0
    for (const memory of memories) {
      // Does not throw on bad input but leaves data undefined. Unknown keys are stripped, so
      // 'team' is present in the result exactly when the first form matched.
      const { data } = ProposedMemory.safeParse(memory)
      if (!data || ('team' in data && !hasTeam)) continue
      // Guards one memory at a time, so that a failure, such as #locate throwing while the memory
      // is off, does not cost the ones after it.
      try {
        // In sequence, since each proposal is compared with those before it.
        await this.#store.create({ ...draft, payload: this.#toPayload(data) }, this.#locate(session))
        count += 1
      } catch (error) {
        log.info({ sessionId, reason: formatError(error) }, 'A memory was not proposed')
      }
    }
    // One announcement covers the whole batch, and a batch from which nothing was stored stays
    // silent.
    if (count > 0) this.#announce({ sessionId, projectId: draft.projectId })
  }

  /** Tells a conversation how many of its proposals wait. That number is all that leaves this machine. */
  listNotices(sessionId: string): SessionNotice[] {
    const { count, notice } = this.#countWaiting({ sessionId, projectId: this.#findProject(sessionId) })
    return count > 0 ? [notice] : []
  }

  list(sessionId: string): MemoryProposalSummary[] {
    return this.#store.listPending(this.#findProject(sessionId)).map(summarize)
  }

  async accept(sessionId: string, id: string, { confirmSensitive, ...answer }: Answer): Promise<void> {
    const revise = (proposal: MemoryProposal) => applyAnswer(proposal, answer)
    // Looked up before the store changes anything: a proposal that is no longer pending would be
    // credited to the answering session instead of the one that made it.
    const origin = this.#findOrigin(sessionId, id)
    // The revision is passed as a function, to be applied to the proposal that the store holds.
    // #locate throws when the memory is off, which ends the call before the store is asked.
    await this.#store.accept(id, this.#locate(this.#needs.getSession(sessionId)), { revise, confirmSensitive })
    this.#announce(origin)
  }

  async reject(sessionId: string, id: string): Promise<void> {
    const origin = this.#findOrigin(sessionId, id)
    await this.#store.reject(id)
    this.#announce(origin)
  }

  /** Removes for the scheduler what nobody has answered in time, and answers it. */
  async expire(options: Parameters<MemoryProposalStore['expire']>[0]): Promise<readonly MemoryProposal[]> {
    const expired = await this.#store.expire(options)
    // One announcement for each session: three expired proposals, two of them from the same
    // session, lead to two.
    for (const [sessionId, [origin]] of Map.groupBy(expired, (proposal) => proposal.sessionId)) {
      if (origin) this.#announce({ sessionId, projectId: origin.projectId })
    }
    return expired
  }

  /** Finds the session that has made a proposal. A person may answer in another one of the project. */
  #findOrigin(sessionId: string, id: string): Origin {
    const projectId = this.#findProject(sessionId)
    // The search spans the project, so the result may name another session than the one asking. An
    // unknown id falls back to the asking session.
    return this.#store.listPending(projectId).find((proposal) => proposal.id === id) ?? { sessionId, projectId }
  }

  #findProject(sessionId: string): string {
    return toProjectKey(this.#needs.getSession(sessionId))
  }

  #announce(origin: Origin): void {
    const { broadcast } = this.#needs
    const { sessionId } = origin
    broadcast({ kind: 'memory-proposals-changed', sessionId, payload: {} })
    broadcast({ kind: 'log', sessionId, payload: { source: 'memory', ...this.#countWaiting(origin).notice } })
  }

  #countWaiting({ sessionId, projectId }: Origin): { count: number; notice: SessionNotice } {
    const waiting = this.#store.listPending(projectId).filter((proposal) => proposal.sessionId === sessionId)
    const count = waiting.length
    // Dated by the first proposal in the list, or by the present moment when none is left and the
    // count is 0.
    const at = waiting[0]?.createdAt ?? this.#needs.now()
    return {
      count,
      notice: { eventId: `memory:${sessionId}`, at, message: JSON.stringify({ proposedMemories: count }) },
    }
  }

  #toPayload(memory: z.infer<typeof ProposedMemory>): MemoryPayload {
    // A name without a usable character gives an empty slug, and 'memory' takes its place.
    if (!('team' in memory))
      return { scope: 'individual', memory: { ...memory, name: toSlug(memory.name) || 'memory' } }
    const { team: kind, subject, topic, text: body } = memory
    // The person's own day, written as 2027-01-31.
    const date = new Date(this.#needs.now()).toLocaleDateString('sv-SE')
    // An absent or empty topic adds no key at all, since spreading undefined or an empty string
    // contributes nothing.
    return { scope: 'team', entry: { subject, date, kind, body }, ...(topic && { topic }) }
  }

  #locate({ projectPath }: RememberingSession): MemoryPlaces {
    const { folders } = this.#needs
    const memoryDir = folders.resolveSessionMemoryDir(projectPath)
    if (memoryDir === undefined) throw new Error('The memory of this project is turned off.')
    return { memoryDir, teamDir: resolveTeamMemoryDir(projectPath) }
  }
}

function summarize({ id, scope, payload, createdAt }: MemoryProposal): MemoryProposalSummary {
  // Without a payload there are no words to show, yet the proposal is listed so that a person can
  // still answer it.
  if (!payload) return { id, scope, description: '', text: '', createdAt }
  if (payload.scope === 'individual') {
    const { description, text: body } = payload.memory
    return { id, scope, description, text: body, createdAt }
  }
  const { subject, body } = payload.entry
  return { id, scope, subject, text: body, createdAt }
}

function applyAnswer(
  { payload }: MemoryProposal,
  { description = '', subject = '', text: body }: Answer,
): MemoryPayload {
  // Date, kind and topic stay as proposed; only the subject and the body are the person's.
  if (payload?.scope === 'team') return { ...payload, entry: { ...payload.entry, subject, body } }
  // What looked like a secret was not kept, so that only the person's own words are there.
  const memory = payload?.memory ?? { name: toSlug(description.slice(0, 40)) || 'memory', type: 'project' }
  return { scope: 'individual', memory: { ...memory, description, text: body } }
}
