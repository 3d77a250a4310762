/*
 * It makes and removes things of many kinds through the application's channels and later compares
 * what the application lists with what it remembers. The table of kinds knows how to make, list
 * and sometimes remove each one; LastingThings picks from it at random and keeps a record with a
 * state for each thing. That state changes before and after each request, so a request that a kill
 * cuts off leaves its thing in between, where both outcomes are accepted.
 */
import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'

/**
 * The channel name fixes the types of both the arguments and the answer.
 */
type Ask = <C extends ChannelName>(channel: C, ...input: ChannelArguments<C>) => Promise<ChannelAnswer<C>>

/** Where things are made. */
export interface Place {
  ask: Ask
  sessionId: string
  projectId: string
  checklistId: string
}

/** What people and agents make beside the conversation, and what has to last from then on. */
interface Kind {
  make(place: Place, name: string): Promise<unknown>
  remove?(place: Place, name: string): Promise<unknown>
  /** The names of all that are there. */
  list(place: Place): Promise<string[]>
}

/**
 * With satisfies, each entry is checked against Kind while the keys stay literal, which Thing
 * needs for its kind. The names a list answers have to equal the name given to make, or check
 * would not find them.
 */
const kinds = {
  'task of a plan': {
    make: ({ ask, sessionId }, name) =>
      ask('session:planUserEdit', {
        sessionId,
        ops: [{ op: 'add', id: name, title: name, status: 'pending', type: 'task' }],
      }),
    remove: ({ ask, sessionId }, name) => ask('session:planUserEdit', { sessionId, ops: [{ op: 'remove', id: name }] }),
    list: async ({ ask, sessionId }) => (await ask('session:planGet', { sessionId })).items.map(({ title }) => title),
  },
  'task of a checklist': {
    make: ({ ask, projectId, checklistId }, title) =>
      ask('checklist:createItem', { projectId, checklistId, categoryId: null, title }).then(requireSuccess),
    list: async ({ ask, projectId, checklistId }) => {
      const { checklist } = requireSuccess(await ask('checklist:get', { projectId, checklistId }))
      return checklist.items.map(({ title }) => title)
    },
  },
  project: {
    make: ({ ask }, title) =>
      ask('project:create', { organizationId: 'local', title, idea: '', repoPath: '/' }).then(requireSuccess),
    remove: async ({ ask }, name) => {
      // Deleting takes an id, but only the title is known here, so it is looked up first. If no
      // project has that title, nothing is asked.
      const project = (await listProjects(ask)).find(({ title }) => title === name)
      if (project) requireSuccess(await ask('project:delete', { projectId: project.id }))
    },
    list: async ({ ask }) => (await listProjects(ask)).map(({ title }) => title),
  },
  flowboard: {
    make: ({ ask, projectId }, title) =>
      ask('project:flowboardCreate', { projectId, environmentId: 'local', title, request: title }).then(requireSuccess),
    remove: async ({ ask, projectId }, name) => {
      const { flowboards } = requireSuccess(await ask('project:flowboardList', { projectId }))
      const flowboard = flowboards.find(({ title }) => title === name)
      if (flowboard) requireSuccess(await ask('project:flowboardDelete', { projectId, flowboardId: flowboard.id }))
    },
    list: async ({ ask, projectId }) => {
      const { flowboards } = requireSuccess(await ask('project:flowboardList', { projectId }))
      const conversations = (await ask('session:list')).filter(({ role }) => role === 'flowboard')
      // A flowboard and its conversation share an id, so the two sets show which of them lacks its
      // other half.
      const [boardIds, conversationIds] = [flowboards, conversations].map((all) => new Set(all.map(({ id }) => id)))
      // A board without its conversation is as wrong as two, and so is a conversation without its board.
      const halves = [...flowboards, ...conversations].filter(
        ({ id }) => !boardIds!.has(id) || !conversationIds!.has(id),
      )
      // A whole pair gives its title once. A board alone appears as a board and again as a half,
      // and a conversation alone likewise appears twice. Both thus count 2, which check accepts in
      // no state, not even for a thing that was being made.
      return [...flowboards, ...conversations.filter(({ id }) => !boardIds!.has(id)), ...halves].map(
        ({ title }) => title,
      )
    },
  },
  note: {
    make: ({ ask, sessionId }, text) => ask('projectMemory:create', { sessionId, kind: 'fact', text }),
    list: async ({ ask, sessionId }) => (await ask('projectMemory:list', { sessionId })).map(({ text }) => text),
  },
  memory: {
    // The name goes into the description as well, as that is what list reads back.
    make: ({ ask, sessionId }, name) =>
      ask('memory:write', { sessionId, fileName: `${name}.md`, description: name, text: name }),
    remove: ({ ask, sessionId }, name) => ask('memory:delete', { sessionId, fileName: `${name}.md` }),
    list: async ({ ask, sessionId }) =>
      (await ask('memory:list', { sessionId })).entries.map(({ description = '' }) => description),
  },
  comment: {
    make: ({ ask, sessionId }, body) =>
      ask('session:artifactComment', { sessionId, commentId: body, file: 'watched.txt', line: 1, body }),
    list: async ({ ask, sessionId }) => (await ask('comment:list', { sessionId })).map(({ summary }) => summary),
  },
  file: {
    make: ({ ask, sessionId }, path) =>
      ask('fs:write', { sessionId, path, content: path, encoding: { name: 'utf-8', bom: false }, digest: null }),
    // This lists the top folder, where make puts its files. Other files there do no harm, since
    // check counts exact names.
    list: async ({ ask, sessionId }) => (await ask('fs:tree', { sessionId, path: '' })).map(({ name }) => name),
  },
  job: {
    make: ({ ask, sessionId }, name) =>
      ask('backgroundJob:start', {
        sessionId,
        name,
        command: `echo ${name} >> jobs.txt`,
        kind: 'local',
        completionMode: 'pending',
      }),
    list: async ({ ask, sessionId }) => (await ask('backgroundJob:list', { sessionId })).map(({ name }) => name),
  },
} satisfies Record<string, Kind>

interface Thing {
  kind: keyof typeof kinds
  /** Like that of no other. */
  name: string
  sessionId: string
  /** Where the application was killed meanwhile, it may or may not be there. */
  state: 'being made' | 'there' | 'being removed' | 'gone'
}

/** Makes and removes things, and knows afterwards which of them have to be there. */
export class LastingThings {
  readonly #random: () => number
  readonly #things: Thing[] = []

  constructor(random: () => number) {
    this.#random = random
  }

  async makeOrRemove(place: Place): Promise<void> {
    // Only a thing that is surely there, and whose kind can be removed, is a candidate. One left
    // in between by a kill is not touched again.
    const old = this.#of(place).filter(({ kind, state }) => findKind(kind).remove && state === 'there')
    // About three times in ten something is removed. With nothing to remove, #pick answers
    // undefined, and a thing is made instead.
    const removed = this.#random() < 0.3 ? this.#pick(old) : undefined
    await (removed ? this.#remove(place, removed) : this.#make(place))
  }

  /** Answers what is missing, doubled or there again. */
  async check(place: Place): Promise<string[]> {
    const lists = new Map<string, Promise<string[]>>()
    const faults = this.#of(place).map(async ({ kind, name, state }) => {
      // The promise is stored before anything is awaited, so the things of one kind share a single
      // request although they are checked at the same time.
      if (!lists.has(kind)) lists.set(kind, findKind(kind).list(place))
      const count = (await lists.get(kind)!).filter((found) => found === name).length
      // A finished state allows one count, an interrupted one allows two. A name found twice is a
      // fault in each state.
      const expected = { there: [1], gone: [0], 'being made': [0, 1], 'being removed': [0, 1] }[state]
      return expected.includes(count) ? [] : [`“${name}” is there ${count} times, and should be ${state}.`]
    })
    return (await Promise.all(faults)).flat()
  }

  async #make(place: Place): Promise<void> {
    const kind = this.#pick(Object.keys(kinds) as Thing['kind'][])!
    // Records are never taken out of the list, so its length gives a number not used before, such
    // as “note 7” for the eighth thing, across all sessions.
    const name = `${kind} ${this.#things.length}`
    const thing: Thing = { kind, name, sessionId: place.sessionId, state: 'being made' }
    // The record has to exist before the request: if that fails or is cut off, the thing may still
    // have been made, and check must know of it.
    this.#things.push(thing)
    await findKind(kind).make(place, name)
    thing.state = 'there'
  }

  async #remove(place: Place, thing: Thing): Promise<void> {
    // Set before the request for the same reason: from here on the thing may be there or gone.
    thing.state = 'being removed'
    await findKind(thing.kind).remove!(place, thing.name)
    thing.state = 'gone'
  }

  #of({ sessionId }: Place): Thing[] {
    return this.#things.filter((thing) => thing.sessionId === sessionId)
  }

  #pick<T>(choices: readonly T[]): T | undefined {
    // For an empty list the index is 0, which yields undefined. The random value has to stay below
    // 1, or the index would run past the end.
    return choices[Math.floor(this.#random() * choices.length)]
  }
}

/**
 * The return type widens the entry to Kind, so that the optional remove can be asked for on kinds
 * that have none.
 */
const findKind = (kind: Thing['kind']): Kind => kinds[kind]

async function listProjects(ask: Ask) {
  return requireSuccess(await ask('project:list', { organizationId: 'local' })).projects
}

/**
 * For channels that answer a refusal instead of rejecting: it turns the refusal into an error, and
 * narrows the type so that callers can read the fields of a success.
 */
export function requireSuccess<Result extends { ok: boolean }>(result: Result): Extract<Result, { ok: true }> {
  if (!result.ok) throw new Error(`Refused: ${JSON.stringify(result)}`)
  return result as Extract<Result, { ok: true }>
}
