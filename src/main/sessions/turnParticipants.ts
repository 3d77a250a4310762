import type { ApplicationPrompt, TurnNotes } from '@loomdesk/engine-core/host'
import { writeInternalUserNote } from '../../shared/internalUserNotes.ts'
import type { SessionModule, SessionNote } from './sessionModule.ts'
import type { SessionServices } from './sessionServices.ts'

/** Collects what the modules have to say to the agent besides a message. */
export async function readTurnNotes(
  { modules, log }: Pick<SessionServices, 'log' | 'modules'>,
  sessionId: string,
  isFromPerson: boolean,
): Promise<TurnNotes | undefined> {
  const notes: SessionNote[] = []
  for (const module of modules) {
    try {
      const note = await module.readNotes?.(sessionId, isFromPerson)
      if (note) notes.push(note)
    } catch (error) {
      log.error({ err: error, sessionId }, 'An agent could not be told something')
    }
  }
  if (notes.length === 0) return undefined
  const settle = (how: 'confirm' | 'giveBack') => () => {
    for (const note of notes.splice(0)) {
      try {
        note[how]?.()
      } catch (error) {
        // The agent goes on with what it has heard, also on a full disk.
        log.warn({ err: error, sessionId }, 'What an agent was told could not be noted')
      }
    }
  }
  return {
    text: notes.map(({ text, form }) => writeInternalUserNote(text, form)).join(''),
    confirm: settle('confirm'),
    giveBack: settle('giveBack'),
  }
}

/** The modules in the order in which they are asked for what only one of them can do. */
export function inTurnOrder(modules: readonly SessionModule[]): SessionModule[] {
  return modules.toSorted((a, b) => (a.turnOrder ?? 0) - (b.turnOrder ?? 0))
}

/** Nothing when no module has a reason to keep the turn open. */
export function keepTurnOpen(
  { modules, log }: Pick<SessionServices, 'log' | 'modules'>,
  sessionId: string,
  signal: AbortSignal,
): Promise<ApplicationPrompt | undefined> | undefined {
  for (const module of inTurnOrder(modules)) {
    const continuation = module.keepTurnOpen?.(sessionId, signal)
    if (!continuation) continue
    return continuation.catch((error: unknown) => {
      log.error({ err: error, sessionId }, 'A turn that was kept open ends')
      return undefined
    })
  }
  return undefined
}

/** Fails when one of them does, but not before all have been told. */
export async function closeForAll(
  modules: readonly SessionModule[],
  sessionId: string,
  reason: 'deleted' | 'stopped',
): Promise<void> {
  const results = await Promise.allSettled(modules.map(async (module) => module.close?.(sessionId, reason)))
  const failure = results.find((result) => result.status === 'rejected')
  if (failure) throw failure.reason
}
