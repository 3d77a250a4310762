import { createHash, randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { isRecord } from '@loomdesk/engine-shared'
import { readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'
import type { ServiceBase } from '../service/index.ts'
import { scanMemoryFiles } from './memoryFiles.ts'
import { readMemoryText } from './readMemoryText.ts'
import { type NewMemory, renderMemoryFile, saveMemory } from './saveMemory.ts'
import { assertNoSharedMemorySecrets, scanMemorySecrets } from './secretScan.ts'
import { assertValidEntry, normalizeSubject, type TeamEntry } from './teamEntries.ts'
import { appendEntry, readAllEntries, upsertTopicPointer } from './teamFiles.ts'

const MEMORY_PROPOSAL_STORE_VERSION = 1
const DAY_MS = 24 * 60 * 60_000
/** How long a proposal waits for its answer, and counts. */
const PERIOD_MS = 14 * DAY_MS

const limits = { perTurn: 3, perSession: 20, perProject: 60, perPeriod: 200, maxPendingAuxiliary: 60 }

/** What is to be remembered: a fact of the project, or what a person holds, for the whole team. */
export type MemoryPayload =
  | { scope: 'individual'; memory: NewMemory }
  | { scope: 'team'; entry: TeamEntry; topic?: string }

export interface MemoryDraft {
  payload: MemoryPayload
  sessionId: string
  turnId: string
  /** The project's key. */
  projectId: string
}

/** The folders for the memories of a project. */
export interface MemoryPlaces {
  memoryDir: string
  teamDir: string
}

export interface MemoryProposal extends Omit<MemoryDraft, 'payload'> {
  id: string
  scope: MemoryPayload['scope']
  /** Absent where it looks like a secret, and once it is decided. */
  payload?: MemoryPayload
  /** The digest of the payload. */
  digest: string
  status: 'pending' | 'accepted' | 'rejected'
  createdAt: number
  updatedAt?: number
}

interface ProposalDocument {
  version: typeof MEMORY_PROPOSAL_STORE_VERSION
  proposals: MemoryProposal[]
}

const messages = {
  'limit-turn': 'Límite de propuestas por turno alcanzado.',
  'limit-session': 'Límite de propuestas por sesión alcanzado.',
  'limit-project': 'Límite de propuestas por proyecto alcanzado.',
  'limit-period': 'Límite de propuestas del periodo alcanzado.',
  backpressure: 'La bandeja auxiliar está llena; se aplica backpressure.',
  'duplicate-pending': 'La propuesta ya está pendiente.',
  'duplicate-memory': 'La memoria ya contiene esta propuesta.',
  'not-pending': 'La propuesta ya no está pendiente.',
  'explicit-confirmation-required':
    'Esto parece contener un dato sensible. Confírmalo si quieres guardarlo de todos modos.',
  'invalid-store': 'La bandeja de propuestas tiene una versión o forma no soportada.',
}

class MemoryProposalError extends Error {
  override readonly name = 'MemoryProposalError'
  readonly code: keyof typeof messages

  constructor(code: keyof typeof messages) {
    super(localizedText(messages[code], `memoryRefusal.${code}`))
    this.code = code
  }
}

/** What agents would like to remember. It waits here until the person says yes or no. */
export class MemoryProposalStore {
  readonly #path: string
  readonly #now: () => number

  constructor({ dataDir, now }: Pick<ServiceBase, 'dataDir' | 'now'>) {
    this.#path = join(dataDir, 'memory-proposals.json')
    this.#now = now
  }

  /** What waits for the person in a project, the newest first. */
  listPending(projectId: string): MemoryProposal[] {
    return this.#read()
      .filter((proposal) => proposal.projectId === projectId && proposal.status === 'pending')
      .toReversed()
  }

  /** Fails for what is known already, for too many at once, and for a secret that others would read. */
  async create({ payload, ...draft }: MemoryDraft, places: MemoryPlaces): Promise<void> {
    const { scope } = payload
    const text = payloadText(payload)
    if (scope === 'team') {
      assertValidEntry(payload.entry)
      assertNoSharedMemorySecrets(text)
    }
    const proposal: MemoryProposal = {
      id: randomUUID(),
      ...draft,
      scope,
      ...(scanMemorySecrets(text).length === 0 && { payload }),
      digest: digestPayload(payload),
      status: 'pending',
      createdAt: this.#now(),
    }
    await this.#change(async (proposals) => {
      enforceLimits(proposals, proposal)
      // What the person has turned down is not proposed to them again.
      if (proposals.some(({ digest }) => digest === proposal.digest)) throw new MemoryProposalError('duplicate-pending')
      if (await existsInMemory(proposal, places)) throw new MemoryProposalError('duplicate-memory')
      return [...proposals, proposal]
    })
  }

  /** Writes it down as the person has revised it. What looks like a secret needs their word that it is meant. */
  async accept(
    id: string,
    places: MemoryPlaces,
    { revise, confirmSensitive }: { revise: (proposal: MemoryProposal) => MemoryPayload; confirmSensitive?: boolean },
  ): Promise<void> {
    await this.#decide(id, 'accepted', async (proposal) => {
      const payload = revise(proposal)
      const text = payloadText(payload)
      if (payload.scope === 'team') {
        assertNoSharedMemorySecrets(text)
        await appendEntry(places.teamDir, payload.entry)
        if (payload.topic) await upsertTopicPointer(places.teamDir, payload.topic, payload.entry)
        return
      }
      if (!confirmSensitive && scanMemorySecrets(text).length > 0) {
        throw new MemoryProposalError('explicit-confirmation-required')
      }
      await saveMemory(places.memoryDir, payload.memory)
    })
  }

  async reject(id: string): Promise<void> {
    await this.#decide(id, 'rejected', async () => {})
  }

  /** Removes what nobody has answered in time, and answers it. Only the scheduler does so: people decide. */
  async expire({
    now = this.#now(),
    sessionId,
  }: {
    actor: 'scheduler'
    now?: number
    sessionId?: string
  }): Promise<MemoryProposal[]> {
    const isOpen = ({ createdAt, status, ...proposal }: MemoryProposal) =>
      status !== 'pending' ||
      createdAt > now - PERIOD_MS ||
      (sessionId !== undefined && proposal.sessionId !== sessionId)
    return withFileLock(this.#path, () => {
      const { proposals } = readDocument(this.#path)
      const expired = proposals.filter((proposal) => !isOpen(proposal))
      if (expired.length > 0) this.#write(proposals.filter(isOpen))
      return expired
    })
  }

  async #decide(
    id: string,
    status: MemoryProposal['status'],
    act: (proposal: MemoryProposal) => Promise<void>,
  ): Promise<void> {
    await this.#change(async (proposals) => {
      const proposal = proposals.find((one) => one.id === id)
      if (proposal?.status !== 'pending') throw new MemoryProposalError('not-pending')
      await act(proposal)
      const { payload: _, ...decided } = proposal
      return proposals.map((one) => (one === proposal ? { ...decided, status, updatedAt: this.#now() } : one))
    })
  }

  async #change(change: (proposals: MemoryProposal[]) => Promise<MemoryProposal[]>): Promise<void> {
    await withFileLock(this.#path, async () => this.#write(await change(this.#read())))
  }

  #write(proposals: MemoryProposal[]): void {
    const document: ProposalDocument = { version: MEMORY_PROPOSAL_STORE_VERSION, proposals }
    writeJsonAtomic(this.#path, document, 2, { mode: 0o600 })
  }

  /** What was decided or never answered leaves after a while, or a project could take no more proposals. */
  #read(): MemoryProposal[] {
    const oldest = this.#now() - PERIOD_MS
    return readDocument(this.#path).proposals.filter(({ createdAt }) => createdAt > oldest)
  }
}

function enforceLimits(proposals: readonly MemoryProposal[], { turnId, sessionId, projectId }: MemoryProposal): void {
  const ofSession = proposals.filter((proposal) => proposal.sessionId === sessionId)
  const counts = [
    ['limit-turn', limits.perTurn, ofSession.filter((proposal) => proposal.turnId === turnId)],
    ['limit-session', limits.perSession, ofSession],
    ['limit-project', limits.perProject, proposals.filter((proposal) => proposal.projectId === projectId)],
    ['limit-period', limits.perPeriod, proposals],
    ['backpressure', limits.maxPendingAuxiliary, proposals.filter(({ status }) => status === 'pending')],
  ] as const
  for (const [code, limit, counted] of counts) if (counted.length >= limit) throw new MemoryProposalError(code)
}

/** Whether somebody has written it down meanwhile. */
async function existsInMemory(
  { scope, digest }: MemoryProposal,
  { memoryDir, teamDir }: MemoryPlaces,
): Promise<boolean> {
  if (scope === 'team') return (await readAllEntries(teamDir)).some((entry) => digestTeamEntry(entry) === digest)
  const texts = (await scanMemoryFiles(memoryDir)).map(({ filePath }) => readMemoryText(filePath).catch(() => ''))
  return (await Promise.all(texts)).some((text) => digestText(text) === digest)
}

function payloadText(payload: MemoryPayload): string {
  if (payload.scope === 'individual') return [payload.memory.description, payload.memory.text].join('\n')
  return [payload.entry.body, payload.entry.subject, payload.topic ?? ''].join('\n')
}

function digestPayload(payload: MemoryPayload): string {
  return payload.scope === 'team' ? digestTeamEntry(payload.entry) : digestText(renderMemoryFile(payload.memory))
}

function digestTeamEntry(entry: TeamEntry): string {
  return digestText(JSON.stringify([normalizeSubject(entry), entry.kind, entry.body.trim()]))
}

function digestText(text: string): string {
  return createHash('sha256').update(text.trim()).digest('hex')
}

function readDocument(path: string): ProposalDocument {
  const document = readJsonFile(path, { fallback: { version: MEMORY_PROPOSAL_STORE_VERSION, proposals: [] } })
  // Of a newer version, perhaps, which still needs it.
  if (!isProposalDocument(document)) throw new MemoryProposalError('invalid-store')
  return document
}

function isProposalDocument(value: unknown): value is ProposalDocument {
  return isRecord(value) && value.version === MEMORY_PROPOSAL_STORE_VERSION && Array.isArray(value.proposals)
}
