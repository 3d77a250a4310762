/*
 * Builds the parts that make up the chat sessions and returns them as one object, together with a
 * few functions that need several of them at once. The order of construction follows the
 * dependencies: first the logs and the store, then the parts gathered in `base`, then those that
 * build on `base` and on each other. They share the same store, the same running turns and one
 * `modules` list, which `join` can still extend after everything is built. Nothing here is
 * awaited, so the object is there at once.
 */
import type { StandInAnswer } from '../approvals/index.ts'
import { SessionAccess } from './access/sessionAccess.ts'
import { ClientMessages } from './clientMessages.ts'
import { Compactions, followCompactions } from './compactions.ts'
import { CompactionStore } from './compactionStore.ts'
import { cutConversation } from './cutConversation.ts'
import { EngineEvents } from './engineEvents.ts'
import { EngineHandover } from './engineHandover.ts'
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
import { SessionActivity } from './sessionActivity.ts'
import type { SessionModule } from './sessionModule.ts'
import type { SessionServices } from './sessionServices.ts'
import { requireFolderHere } from './sessionPlace.ts'
import { ProviderTools } from './providerTools.ts'
import { searchMessages, type SessionSearch } from './conversationSearch.ts'
import { readSnapshot } from './sessionSnapshots.ts'
import { SessionStartup } from './sessionStartup.ts'
import { deleteStorage, listStorage } from './sessionStorage.ts'
import { SessionStore } from './sessionStore.ts'
import { SubjectTools } from './subjectTools.ts'
import { SessionTitles } from './sessionTitles.ts'
import { Transcripts } from './transcripts.ts'
import { TurnLog } from './turnLog.ts'
import { inTurnOrder } from './turnParticipants.ts'
import { TurnRest } from './turnRest.ts'
import { TurnSettings } from './turnSettings.ts'
import { WaitingMessages } from './waitingMessages.ts'

/** The parts of the chat sessions. Nobody else writes their records or speaks to the engine about them. */
export type SessionManager = ReturnType<typeof createSessionManager>

/** Builds the parts and hands each what it needs. Call it before there is an engine, and go on with `startup`. */
export function createSessionManager(needs: Omit<SessionServices, 'modules'>) {
  const { engine, sessionSurfaceRegistration: surfaces, log } = needs
  const turnLog = new TurnLog(needs)
  const compactionStore = new CompactionStore(needs)
  // Made before `services`, as it is itself one of the modules listed there. It is also handed to
  // `readSnapshot` below.
  const compacting = followCompactions({ ...needs, compactionStore })
  // Has to stay one and the same array. The spreads below copy the reference and not the entries,
  // so what `join` pushes later is in the list that the parts already hold. A new array in its
  // place would leave them with the old one.
  const modules: SessionModule[] = [
    { removal: { name: 'turns', remove: (ids) => ids.forEach((id) => turnLog.delete(id)) } },
    compacting,
  ]
  const services: SessionServices = { ...needs, modules }
  const store = new SessionStore(services)
  // Most parts get just the signal and can merely listen. The controller itself goes to
  // `SessionStartup`, where it is named after the spread of `base` and so replaces the signal of
  // the same name.
  const quitting = new AbortController()
  // Runs on in the background, since this function can't wait. A failure is logged and doesn't
  // keep the sessions from being built; without the catch it would be an unhandled rejection.
  surfaces
    .initialize(store.records().map(({ id }) => id))
    .catch((error: unknown) => log.error({ err: error }, 'Older sessions could not be registered'))
  const modelChoice = new ModelChoice({ ...services, turnLog })
  const turns = new RunningTurns()
  const changes = new SessionChanges({ ...services, store, turns, quitting: quitting.signal })
  const engines = new SessionEngines(services)
  const access = new SessionAccess({ ...services, store, engines })
  const deletions = new SessionDeletions({
    ...services,
    store,
    access,
    surfaces,
    engine: {
      // Looks up `engine.engine` at the moment of the call. While this object is built there need
      // not be an engine yet, so taking the methods out here would be too early.
      stop: (sessionId) => engine.engine.stop(sessionId),
      delete: (sessionId) => engine.engine.delete(sessionId),
    },
    isEngineStarted: (sessionId) => engines.isStarted(sessionId),
  })
  const transcripts = new Transcripts({ ...services, store, access })
  const waiting = new WaitingMessages({ ...services, engines, transcripts })
  const activity = new SessionActivity({ ...services, store, turns, engines })
  // What the later parts have in common. It can't be put together earlier, because it contains
  // finished instances, and several of those need one another: `waiting` needs `transcripts`,
  // which needs `access`.
  const base = {
    ...services,
    quitting: quitting.signal,
    store,
    turnLog,
    compactionStore,
    modelChoice,
    changes,
    access,
    activity,
    turns,
    engines,
    transcripts,
    waiting,
    deletions,
    subjectTools: new SubjectTools({ ...services, store }),
  }

  // From here on the order is a chain: `settings` needs `creation` and `compactions`, `delivery`
  // needs `titles` and `settings`, and `turnRest` needs `delivery`. A part that is moved above one
  // it uses would fail when the manager is built, since a const can't be read before its line.
  const creation = new SessionCreation(base)
  const compactions = new Compactions({ ...base, transcripts })
  const settings = new TurnSettings({ ...base, creation, compactions })
  const titles = new SessionTitles(base)
  const delivery = new MessageDelivery({
    ...base,
    clientMessages: new ClientMessages(base),
    transcripts,
    titles,
    settings,
  })
  const turnRest = new TurnRest({ ...base, delivery })
  // Events, idle engines and endings get the same `turnRest`, so they share one object for what
  // follows a turn. The handover comes last because it uses two of them.
  const events = new EngineEvents({ ...base, turnRest })
  const idleEngines = new IdleEngines({ ...base, turnRest })
  const endings = new SessionEndings({ ...base, turnRest })
  const handover = new EngineHandover({ ...base, idleEngines, endings })
  return {
    /** Lets others take part in the life of the sessions. Call it before the engine starts. */
    join: (participants: readonly SessionModule[]) => void modules.push(...participants),
    /** Answers the approvals in the person's place, where a module does so. */
    answerInstead(...request: Parameters<NonNullable<SessionModule['answerInstead']>>): StandInAnswer | undefined {
      // The first module with an answer decides, and those after it aren't asked. If none answers,
      // or none has the method, the result is undefined. The order is worked out on each call, so
      // modules that joined later take part.
      for (const module of inTurnOrder(modules)) {
        const answer = module.answerInstead?.(...request)
        if (answer) return answer
      }
      return undefined
    },
    store,
    access,
    /** Call the engine only inside of `access.change`. */
    engine,
    changes,
    creation,
    settings,
    modelChoice,
    transcripts,
    compactions,
    turns,
    turnLog,
    activity,
    engines,
    idleEngines,
    queue: new PromptQueue(base),
    providerTools: new ProviderTools(base),
    subjectTools: base.subjectTools,
    delivery,
    endings,
    listStorage: () => listStorage(base),
    // Unlike the listing, this also needs `endings`, which is built after `base` and therefore
    // isn't in it.
    deleteStorage: (sessionIds: readonly string[]) => deleteStorage({ ...base, endings }, sessionIds),
    cutConversation: (sessionId: string, messageId: string) => cutConversation(base, sessionId, messageId),
    /** All that an interface needs to show a session. From there on, events are enough. */
    readSnapshot: (sessionId: string) => readSnapshot({ ...base, transcripts, turnRest, compacting }, sessionId),
    // Gets `turnRest` as the snapshot does, beside the transcripts.
    searchMessages: (search: SessionSearch) => searchMessages({ ...base, transcripts, turnRest }, search),
    /** Fails for a session that works on another machine. */
    resolveFolder: (sessionId: string) => requireFolderHere(store.requireRecord(sessionId)),
    startup: new SessionStartup({ ...base, quitting, events, idleEngines, handover, titles, turnRest }),
  }
}
