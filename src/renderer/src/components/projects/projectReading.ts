import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { isEqual, joinStops, SharedReading, useStore } from '../../store/index.ts'
import { readProjectAccessFailure } from './projectFailure.ts'

interface Latest<Value> {
  /** Undefined where there is none, or the person may not see it. */
  value: Value | undefined
  /** Why the last attempt to read it failed. */
  error: ProjectFailure | null
}

interface Needs<Value> {
  read(): Promise<Value>
  /** Calls back when it has changed. Answers a function that ends it. */
  follow(onChange: () => void): () => void
  place?: Place
}

/** Where it shows: in what the person has opened, or below each project that the sidebar lists. */
type Place = 'opened' | 'listed'

/** What the person has open is read again after this time, since nothing tells of the changes that other people make. */
const FRESH_MS = 10_000

/** Between two readings for one place. A window at rest that lists many projects has little to do, and sees changes later. */
const PAUSE_MS = 1_500

/** How many are followed. */
const followed: Record<Place, number> = { opened: 0, listed: 0 }

/** For what other people may change. Answers a function that ends it. */
export function readRepeatedly(read: () => void, place: Place = 'opened'): () => void {
  let timer: ReturnType<typeof setTimeout>
  const readLater = () => {
    timer = setTimeout(
      () => {
        if (document.visibilityState === 'visible') read()
        readLater()
      },
      Math.max(FRESH_MS, followed[place] * PAUSE_MS),
    )
  }
  followed[place]++
  readLater()
  return () => {
    followed[place]--
    clearTimeout(timer)
  }
}

/** What was read last stays while the account service cannot be reached. A refusal takes it away. */
export class ProjectReading<Value> extends SharedReading<Latest<Value>> {
  constructor({ read, follow, place }: Needs<Value>) {
    super({
      read: async () => {
        const latest = await read().then(
          (value) => ({ value, error: null }),
          (cause: unknown) => {
            const error = readProjectAccessFailure(cause) ?? 'server_error'
            return { value: refusals.has(error) ? undefined : this.current, error }
          },
        )
        const known = this.getState().value
        return known && isEqual(known, latest) ? known : latest
      },
      follow(onChange) {
        window.addEventListener('online', onChange)
        const stop = joinStops([readRepeatedly(onChange, place), follow(onChange)])
        return () => {
          window.removeEventListener('online', onChange)
          stop()
        }
      },
    })
  }

  get current(): Value | undefined {
    return this.getState().value?.value
  }

  /** Why there is nothing to show. */
  get failure(): ProjectFailure | null {
    return this.current === undefined ? (this.getState().value?.error ?? null) : null
  }

  /** Takes what the answer to a change has brought. */
  take(value: Value): void {
    this.publish({ value, error: null })
  }
}

const refusals: ReadonlySet<ProjectFailure> = new Set<ProjectFailure>(['not_allowed', 'not_found', 'session_invalid'])

export function useProjectReading<Value>(reading: ProjectReading<Value>) {
  const { value: latest } = useStore(reading)
  return { value: latest?.value, loading: latest === undefined, error: latest?.error ?? null }
}
