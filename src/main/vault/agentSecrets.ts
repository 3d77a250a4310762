import { randomUUID } from 'node:crypto'
import type { VaultEntry } from '@loomdesk/ipc/areas/vault'
import type { SecretUsage } from './secretUsage.ts'
import { isSameText, moveOn, replaceValue, requireOrigin, requireRoom, without } from './vaultEntries.ts'
import { MOST_GROUPS, type VaultDocument } from './vaultDocument.ts'
import type { VaultStore } from './vaultStore.ts'

/** Shorter values cannot be masked without taking ordinary text with them. */
const SHORTEST_MASKED_SECRET = 6

/** Where an agent works, which decides what it may use. */
export interface AgentPlace {
  /** Missing for a session that belongs to no project. */
  projectId?: string | undefined
  environment?: string | undefined
  sessionId?: string | undefined
}

export interface StoreRequest extends AgentPlace {
  name: string
  value: string
  /** The id of the entry that gets a new value. */
  id?: string | undefined
  username?: string | undefined
  origin?: string | undefined
  tags?: readonly string[] | undefined
  environments?: readonly string[] | undefined
  /** Gives an entry that is there a new value. */
  regenerate?: boolean | undefined
}

/** What people are shown of an entry. */
interface PeekedSecret {
  id: string
  name: string
  environments: readonly string[]
  origin?: string
}

interface PeekedTarget extends Omit<PeekedSecret, 'id'> {
  id?: string
  /** Only agents of one project can use the secret. */
  projectScoped: boolean
}

/** Why a secret is not typed into a page. The reason is no secret, and tells the agent what to do. */
export class VaultLoginRefusedError extends Error {
  override readonly name = 'VaultLoginRefusedError'
}

/**
 * What agents do with the vault. They name an entry by its id or its name, and get no values: those go to the browser, or to
 * the command that needs them.
 */
export class AgentSecrets {
  /** The vault of the account that is signed in now. */
  readonly #current: () => VaultStore
  readonly #usage: SecretUsage

  constructor({ current, usage }: { current: () => VaultStore; usage: SecretUsage }) {
    this.#current = current
    this.#usage = usage
  }

  list(place: AgentPlace) {
    const permitted = this.#entries().filter((entry) => isPermitted(entry, place))
    return permitted.map(({ id, name, username, origin, tags, environments }) => ({
      id,
      name,
      ...(username && { username }),
      ...(origin && { origin }),
      tags,
      environments,
    }))
  }

  /** Names what `resolveForLogin` would hand out. Fails as that would, and so does the next one. */
  peekForLogin(request: LoginRequest): { name: string } {
    return { name: this.#findForLogin(request).name }
  }

  peekForField(request: FieldRequest): { id: string; name: string } {
    const { id, name } = this.#findForField(request)
    return { id, name }
  }

  async resolveForLogin(request: LoginRequest): Promise<{ username?: string; value: string }> {
    const entry = this.#findForLogin(request)
    requireMaskable(entry)
    await this.#recordUse('login', entry, request)
    const username = concreteUsername(entry)
    return { ...(username !== undefined && { username }), value: entry.value }
  }

  async resolveUsernameForLogin(request: LoginRequest): Promise<string> {
    const entry = this.#findForLogin(request)
    const username = concreteUsername(entry)
    if (username === undefined) {
      const reason = entry.username === '*' ? 'has username "*" (shared across accounts)' : 'has no username'
      throw new VaultLoginRefusedError(
        `Secret "${entry.name}" ${reason}; type the username yourself and use browser_login only for the password step.`,
      )
    }
    await this.#recordUse('login', entry, request)
    return username
  }

  async resolveForField(request: FieldRequest): Promise<string> {
    const entry = this.#findForField(request)
    await this.#recordUse('type-field', entry, request)
    return request.field === 'username' ? concreteUsername(entry)! : entry.value
  }

  /** Finds what a command gets, and refuses all of it when it may not have one. `recordRun` tells of the use. */
  findForRun(refs: readonly string[], place: AgentPlace): VaultEntry[] {
    const entries = this.#entries()
    return refs.map((ref) => {
      const entry = findPermitted(entries, ref, place)
      requireMaskable(entry)
      return entry
    })
  }

  async recordRun(used: readonly Pick<VaultEntry, 'id'>[], { sessionId }: AgentPlace): Promise<void> {
    const ids = used.map(({ id }) => id)
    await this.#usage.record(ids, sessionId)
  }

  /** Adds a secret, or gives one a new value. The earlier one is kept, since a website may refuse the new one. */
  async store(request: StoreRequest) {
    const { name, value, username, origin, tags = [], environments = [], projectId, sessionId } = request
    const stored = await this.#current().change((document, now) => {
      const target = findTarget(document.entries, request)
      const entry: VaultEntry = target
        ? { ...replaceValue(target, value, now), updatedAt: moveOn(target, now) }
        : {
            id: randomUUID(),
            name: name.trim(),
            value,
            ...(username && { username }),
            ...(origin && { origin }),
            ...(projectId !== undefined && { projectId }),
            tags: [...tags],
            environments: [...environments],
            agentAllowed: true,
            createdAt: now,
            updatedAt: now,
          }
      return {
        document: replaceEntry(document, target, entry),
        events: [{ action: target ? 'regenerate' : 'generate', id: entry.id }],
        result: {
          id: entry.id,
          name: entry.name,
          created: !target,
          ...(entry.origin && { origin: entry.origin }),
        },
      }
    })
    await this.#usage.record([stored.id], sessionId)
    return stored
  }

  /**
   * What `store` would act on, with an id if it is there already. It fails as that would, so that nobody is asked about what
   * cannot be.
   */
  peekTarget(request: Omit<StoreRequest, 'value'>): PeekedTarget {
    const { name, environments = [], projectId } = request
    const target = findTarget(this.#entries(), request)
    return target
      ? { ...peek(target), projectScoped: target.projectId !== undefined }
      : { name: name.trim(), environments, projectScoped: projectId !== undefined }
  }

  /** Answers the entry whose website would change, so that the person can be asked. */
  peekSecret(ref: string, place: AgentPlace): PeekedSecret {
    const entry = findPermitted(this.#entries(), ref, place)
    requireEnvironment(entry, place.environment)
    return peek(entry)
  }

  /** Answers the entry that would be put into a group, so that the person can be asked. */
  peekAny(ref: string): PeekedSecret {
    return peek(findOne(this.#entries(), ref))
  }

  async setWebsite({ secret, origin, ...place }: AgentPlace & { secret: string; origin: string }) {
    requireOrigin(origin)
    return this.#current().change((document, now) => {
      const target = findPermitted(document.entries, secret, place)
      requireEnvironment(target, place.environment)
      const { id, name, origin: previousOrigin = null } = target
      const entry = { ...target, origin, updatedAt: moveOn(target, now) }
      return {
        document: replaceEntry(document, target, entry),
        events: [{ action: 'set-website', id, origin }],
        result: { id, name, previousOrigin, origin },
      }
    })
  }

  /** Neither uses nor shows the secret, so agents may sort those that they may not use. Null takes it out of any group. */
  async setGroup({ secret, group: wanted }: { secret: string; group: string | null }) {
    const groupName = wanted?.trim() ?? ''
    return this.#current().change((document, now) => {
      const target = findOne(document.entries, secret)
      const known = document.groups.find((group) => isSameText(group.name, groupName))
      const group =
        groupName === '' ? null : (known ?? { id: randomUUID(), name: groupName, createdAt: now, updatedAt: now })
      if (group && !known && document.groups.length >= MOST_GROUPS) throw new Error('Vault group limit reached.')
      const entry: VaultEntry = {
        ...without(target, ['groupId']),
        ...(group && { groupId: group.id }),
        updatedAt: moveOn(target, now),
      }
      const groups = group && !known ? [...document.groups, group] : document.groups
      return {
        document: { ...replaceEntry(document, target, entry), groups },
        events: [{ action: 'group-assign', id: target.id, groupId: group?.id ?? null }],
        result: { id: target.id, name: target.name, group },
      }
    })
  }

  #entries(): readonly VaultEntry[] {
    return this.#current().readDocument().entries
  }

  #findForLogin({ id, origin, projectId }: LoginRequest): VaultEntry {
    const entry = this.#entries().find((other) => other.id === id)
    if (!entry) throw new VaultLoginRefusedError('That secret does not exist in the vault.')
    const { name } = entry
    if (!entry.agentAllowed) {
      throw new VaultLoginRefusedError(
        `Secret "${name}" is not allowed for agents; the user must enable it in the vault.`,
      )
    }
    if (!entry.origin) {
      throw new VaultLoginRefusedError(
        `Secret "${name}" has no website. Set it with secrets_set_website (origin ${origin}, or "*" for any website).`,
      )
    }
    if (!fitsWebsite(entry.origin, origin)) {
      throw new VaultLoginRefusedError(
        `Secret "${name}" belongs to ${entry.origin}, not to this page (${origin}). If it is the right credential, change it with secrets_set_website.`,
      )
    }
    if (entry.projectId !== undefined && entry.projectId !== projectId) {
      throw new VaultLoginRefusedError(`Secret "${name}" belongs to another project.`)
    }
    return entry
  }

  #findForField(request: FieldRequest): VaultEntry {
    const entry = findPermitted(this.#entries(), request.ref, request)
    requireEnvironment(entry, request.environment)
    const { name, origin } = entry
    if (!origin) {
      throw new Error(
        `Secret "${name}" has no website; set it with secrets_set_website so it can be typed into a page.`,
      )
    }
    if (!fitsWebsite(origin, request.origin)) {
      throw new Error(`Secret "${name}" belongs to another website than the current page.`)
    }
    if (request.field === 'username' && concreteUsername(entry) === undefined) {
      throw new Error(
        entry.username === '*'
          ? `Secret "${name}" has username "*" (shared across accounts); there is no single username to type.`
          : `Secret "${name}" has no username.`,
      )
    }
    if (request.field === 'password') requireMaskable(entry)
    return entry
  }

  async #recordUse(action: string, { id }: VaultEntry, { sessionId }: AgentPlace): Promise<void> {
    this.#current().record({ action, id })
    await this.#usage.record([id], sessionId)
  }
}

interface LoginRequest extends AgentPlace {
  id: string
  /** The origin of the page. */
  origin: string
}

interface FieldRequest extends AgentPlace {
  /** An id or a name. */
  ref: string
  /** The origin of the page. */
  origin: string
  field: 'username' | 'password'
}

/** Finds entries by id or name, also those that the agent may not use: none of them makes way for its namesake. */
function findCandidates(entries: readonly VaultEntry[], ref: string): readonly VaultEntry[] {
  const byId = entries.find(({ id }) => id === ref)
  return byId ? [byId] : entries.filter(({ name }) => isSameText(name, ref.trim()))
}

function findOne(entries: readonly VaultEntry[], ref: string): VaultEntry {
  const [entry, other] = findCandidates(entries, ref)
  if (!entry) throw new Error(`Secret "${ref}" does not exist.`)
  if (other) throw new Error(`Secret name "${ref}" is ambiguous; use its id.`)
  return entry
}

function findPermitted(entries: readonly VaultEntry[], ref: string, place: AgentPlace): VaultEntry {
  const entry = findOne(entries, ref)
  if (isPermitted(entry, place)) return entry
  throw new Error(`Secret "${ref}" is not allowed for the agent in this project and environment.`)
}

/** The entry that would get a new value, or none for a new entry. */
function findTarget(entries: readonly VaultEntry[], request: Omit<StoreRequest, 'value'>): VaultEntry | undefined {
  const { id, name, origin, regenerate } = request
  requireOrigin(origin)
  if (id !== undefined && !entries.some((entry) => entry.id === id)) throw new Error(`Secret "${id}" does not exist.`)
  const ref = id ?? name
  if (findCandidates(entries, ref).length > 0) {
    const target = findPermitted(entries, ref, request)
    requireRegeneration(target, request)
    return target
  }
  if (regenerate) throw new Error(`There is no secret "${name.trim()}", so there is nothing to regenerate.`)
  requireRoom(entries, 1)
  return undefined
}

function requireRegeneration(target: VaultEntry, request: Omit<StoreRequest, 'value'>): void {
  const { name } = target
  if (!request.regenerate)
    throw new Error(`Secret "${name}" exists already; pass regenerate:true to give it a new value.`)
  requireEnvironment(target, request.environment)
  const { origin, username } = request
  if (origin !== undefined && target.origin !== undefined && origin !== target.origin) {
    throw new Error(`Secret "${name}" belongs to a different website (${target.origin}).`)
  }
  if ((origin ?? target.origin) !== target.origin || (username || target.username) !== target.username) {
    throw new Error(`Regenerating "${name}" changes neither its website nor its username. Edit it in Secrets.`)
  }
}

function peek({ id, name, environments, origin }: VaultEntry): PeekedSecret {
  return { id, name, environments, ...(origin && { origin }) }
}

function isPermitted({ agentAllowed, projectId, environments }: VaultEntry, place: AgentPlace): boolean {
  if (!agentAllowed || (projectId !== undefined && projectId !== place.projectId)) return false
  const environment = place.environment?.trim()
  return !environment || environments.length === 0 || environments.some((one) => isSameText(one, environment))
}

function requireEnvironment({ name, environments }: VaultEntry, environment = ''): void {
  if (environments.length === 0) return
  const limits = environments.join(', ')
  if (environment.trim() === '') {
    throw new Error(
      `Secret "${name}" is limited to environments (${limits}); pass the environment parameter to use it.`,
    )
  }
  if (environments.some((one) => isSameText(one, environment.trim()))) return
  throw new Error(`Secret "${name}" does not apply to environment "${environment}" (it is limited to ${limits}).`)
}

function requireMaskable({ name, value }: VaultEntry): void {
  if (value.length >= SHORTEST_MASKED_SECRET) return
  throw new Error(`Secret "${name}" is too short to be redacted safely (minimum ${SHORTEST_MASKED_SECRET} characters).`)
}

function fitsWebsite(origin: string, page: string): boolean {
  return origin === '*' || origin === page
}

function concreteUsername({ username }: VaultEntry): string | undefined {
  return username === '*' ? undefined : username || undefined
}

function replaceEntry({ entries }: VaultDocument, previous: VaultEntry | undefined, entry: VaultEntry) {
  return { entries: [...entries.filter((other) => other !== previous), entry] }
}
