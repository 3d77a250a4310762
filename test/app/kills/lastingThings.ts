import { commonKinds, type Kind, sessionKinds } from './lastingKinds.ts'
import type { Place } from './place.ts'

const kinds = { ...sessionKinds, ...commonKinds }

interface Thing {
  kind: keyof typeof kinds
  /** Like that of no other. */
  name: string
  /** The session that it belongs to. What is everybody's counts as that of the agent that is always there. */
  ownerId: string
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
    const known = [...this.#of(place), ...this.#of({ ...place, sessionId: place.toolUserId })]
    const old = known.filter(({ kind, state }) => findKind(kind).remove && state === 'there')
    const removed = this.#random() < 0.3 ? this.#pick(old) : undefined
    await (removed ? this.#remove(place, removed) : this.#make(place))
  }

  /** Answers what is missing, doubled or there again. */
  async check(place: Place): Promise<string[]> {
    const lists = new Map<string, Promise<string[]>>()
    const faults = this.#of(place).map(async ({ kind, name, state }) => {
      if (!lists.has(kind)) lists.set(kind, findKind(kind).list(place))
      const count = (await lists.get(kind)!).filter((found) => found === name).length
      const expected = { there: [1], gone: [0], 'being made': [0, 1], 'being removed': [0, 1] }[state]
      return expected.includes(count) ? [] : [`“${name}” is there ${count} times, and should be ${state}.`]
    })
    return (await Promise.all(faults)).flat()
  }

  async #make(place: Place): Promise<void> {
    const kind = this.#pick(Object.keys(kinds) as Thing['kind'][])!
    const name = `${kind} ${this.#things.length}`
    const thing: Thing = {
      kind,
      name,
      ownerId: kind in sessionKinds ? place.sessionId : place.toolUserId,
      state: 'being made',
    }
    this.#things.push(thing)
    await findKind(kind).make(place, name)
    thing.state = 'there'
  }

  async #remove(place: Place, thing: Thing): Promise<void> {
    thing.state = 'being removed'
    await findKind(thing.kind).remove!(place, thing.name)
    thing.state = 'gone'
  }

  #of({ sessionId }: Place): Thing[] {
    return this.#things.filter(({ ownerId }) => ownerId === sessionId)
  }

  #pick<T>(choices: readonly T[]): T | undefined {
    return choices[Math.floor(this.#random() * choices.length)]
  }
}

const findKind = (kind: Thing['kind']): Kind => kinds[kind]
