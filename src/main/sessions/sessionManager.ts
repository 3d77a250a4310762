import { SessionAccess } from './access/sessionAccess.ts'
import { ClientMessages } from './clientMessages.ts'
import { EngineEvents } from './engineEvents.ts'
import { IdleEngines } from './idleEngines.ts'
import { MessageDelivery } from './messageDelivery.ts'
import { ModelChoice } from './modelChoice.ts'
import { PromptQueue } from './promptQueue.ts'
import { RunningTurns } from './runningTurns.ts'
import { SessionChanges } from './sessionChanges.ts'
import { SessionCreation } from './sessionCreation.ts'
import { SessionDeletions } from './sessionDeletions.ts'
import { SessionEndings } from './sessionEndings.ts'
import { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'
import { requireFolderHere } from './sessionPlace.ts'
import { readSnapshot } from './sessionSnapshots.ts'
import { SessionStartup } from './sessionStartup.ts'
import { SessionStore } from './sessionStore.ts'
import { SessionTitles } from './sessionTitles.ts'
import { Transcripts } from './transcripts.ts'
import { TurnLog } from './turnLog.ts'
import { TurnRest } from './turnRest.ts'
import { TurnSettings } from './turnSettings.ts'

/** The parts of the chat sessions. Nobody else writes their records or speaks to the engine about them. */
export type SessionManager = ReturnType<typeof createSessionManager>

/** Builds the parts and hands each what it needs. Call it before there is an engine, and go on with `startup`. */
export function createSessionManager(services: SessionServices) {
  const { engine, sessionSurfaceRegistration: surfaces, resources = [], log } = services
  const store = new SessionStore(services)
  const quitting = new AbortController()
  surfaces
    .initialize(store.records().map(({ id }) => id))
    .catch((error: unknown) => log.error({ err: error }, 'Older sessions could not be registered'))
  const turnLog = new TurnLog(services)
  const modelChoice = new ModelChoice({ ...services, turnLog })
  const changes = new SessionChanges({ ...services, store, quitting: quitting.signal })
  const turns = new RunningTurns()
  const engines = new SessionEngines(services)
  const access = new SessionAccess({ ...services, store, engines })
  const deletions = new SessionDeletions({
    ...services,
    store,
    access,
    surfaces,
    engine: {
      stop: (sessionId) => engine.engine.stop(sessionId),
      delete: (sessionId) => engine.engine.delete(sessionId),
    },
    isEngineStarted: (sessionId) => engines.isStarted(sessionId),
    resources: [{ name: 'turns', remove: ({ sessionId }) => turnLog.delete(sessionId) }, ...resources],
  })
  const base = {
    ...services,
    quitting: quitting.signal,
    store,
    turnLog,
    modelChoice,
    changes,
    access,
    turns,
    engines,
    deletions,
  }

  const creation = new SessionCreation(base)
  const settings = new TurnSettings({ ...base, creation })
  const transcripts = new Transcripts(base)
  const titles = new SessionTitles(base)
  const turnRest = new TurnRest(base)
  const events = new EngineEvents({ ...base, turnRest })
  const idleEngines = new IdleEngines(base)
  return {
    store,
    access,
    changes,
    creation,
    settings,
    modelChoice,
    transcripts,
    turns,
    turnLog,
    idleEngines,
    queue: new PromptQueue(base),
    delivery: new MessageDelivery({
      ...base,
      clientMessages: new ClientMessages(base),
      transcripts,
      titles,
      settings,
    }),
    endings: new SessionEndings({ ...base, events }),
    /** All that an interface needs to show a session. From there on, events are enough. */
    readSnapshot: (sessionId: string) => readSnapshot({ ...base, transcripts, events, turnRest }, sessionId),
    /** Fails for a session that works on another machine. */
    resolveFolder: (sessionId: string) => requireFolderHere(store.requireRecord(sessionId)),
    startup: new SessionStartup({ ...base, quitting, events, idleEngines, titles, turnRest }),
  }
}
