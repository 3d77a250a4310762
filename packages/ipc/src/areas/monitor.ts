import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

/** Where a monitor looks. */
export type MonitorSource =
  /** The output of a background job, by its id. */
  | { kind: 'command'; id: string }
  /** A file of the session's folder. */
  | { kind: 'file'; path: string }
  /** A web address that is asked again and again. */
  | { kind: 'poll'; url: string }
  | { kind: 'websocket'; url: string }

/** Waits for a text in an agent's place, and wakes it. All times are milliseconds, those of events since the epoch. */
export interface Monitor {
  monitorId: string
  /** The chat that it belongs to. */
  sessionId: string
  source: MonitorSource
  /** A regular expression. `^` and `$` match at each line. */
  pattern: string
  intervalMs: number
  /** How far the source has been read. */
  cursor: number
  /** How long it waits for further matches after the first. */
  debounceMs: number
  /** How many matches it reports word for word. */
  maxMatches: number
  /** A triggered or stopped one waits for nothing until it is restarted. */
  status: 'active' | 'triggered' | 'stopped'
  createdAt: number
  updatedAt: number
  /** The lines that have matched last. */
  lastMatch?: string
  lastMatchCount?: number
  /** Why it has stopped by itself. */
  error?: string
}

const MonitorInput = SessionInput.extend({ monitorId: z.string().min(1) })

export const monitorChannels = {
  /** Newest first. */
  'monitor:list': channel({ permission: LOCAL, remote: ofSession('read') }, SessionInput).answers<Monitor[]>(),
  /** Goes on where it has stopped. */
  'monitor:restart': channel({ permission: LOCAL, remote: ofSession('write') }, MonitorInput).answers<Monitor>(),
  'monitor:stop': channel({ permission: LOCAL, remote: ofSession('stop') }, MonitorInput).answers<Monitor>(),
} satisfies ChannelArea<'monitor'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof monitorChannels> {}
  interface SessionEventPayloads {
    /** A monitor has begun, changed or found something. */
    'monitor-updated': Monitor
  }
}
