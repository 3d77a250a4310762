import type { SessionExtension } from '@loomdesk/engine-agents'
import type { ApplicationPrompt, SessionConfig } from '@loomdesk/engine-core/host'
import type { LateToolFamily, SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import type { CoreSessionEvent, ProviderMessage } from '@loomdesk/engine-shared'
import type { ChannelRequest, SessionMode } from '@loomdesk/ipc'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import type { RequestEvent, StandInAnswer, ToolCallRequest } from '../approvals/index.ts'
import type { NoteForm } from '../../shared/internalUserNotes.ts'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import type { SessionRecord } from './sessionRecord.ts'

/**
 * Something that takes part in the life of sessions, such as plans or background jobs. Modules are called one after the
 * other. They get ids, because a record is out of date after the first wait.
 */
export interface SessionModule {
  /**
   * Its place among those that begin a session's next turn, keep one open or answer in the person's place, where one that
   * does so keeps the others from being asked. The lowest comes first. Without a number it comes before them all.
   */
  turnOrder?: number
  /** Finishes what a crash has interrupted, before anybody can use a session. A failure is logged. */
  recover?(): Promise<void>
  /** Runs around the writing of a new session, and throws when there cannot be one. */
  aroundAdd?(session: SessionRecord, add: () => void): void
  /**
   * Does what a command at the beginning of a person's message says, before anything else. Answers the rest of the message,
   * or nothing when it is none of its commands.
   */
  takeCommand?(sessionId: string, text: string): Promise<string> | undefined
  /** Runs around the delivery of a message; the first module is the outermost. What fails after the delivery is logged. */
  aroundSend?(message: SessionMessage, deliver: () => Promise<void>): Promise<void>
  /**
   * Gets a model ready that the session's agent is about to use, which may take minutes. Nothing is held meanwhile, so
   * `beforeStop` has to end it, and then the message is not sent.
   */
  readyModel?(sessionId: string): Promise<void>
  /** Throws when the session cannot take the message. Nothing has changed by then. */
  preflight?(message: SessionMessage): void | Promise<void>
  /**
   * What the agent is to read at the beginning of its next turn, or with what a person writes in the middle of one. When this
   * fails, the turn goes on without it.
   */
  readNotes?(sessionId: string, isFromPerson: boolean): SessionNote | undefined | Promise<SessionNote | undefined>
  /** The session has another mode from now on. */
  onModeChanged?(sessionId: string, previous: SessionMode): void
  /** What has ended outside of any turn, for people: the conversation tells of it in lines of their own. */
  listNotices?(sessionId: string): readonly SessionNotice[]
  /** What follows the session's agents at work, or gives them rules and commands. */
  extensions?(sessionId: string): readonly SessionExtension[]
  /** Changes the rest of the configuration with which the engine runs the session. */
  extendConfig?(sessionId: string, config: SessionConfig): SessionConfig | Promise<SessionConfig>
  /**
   * The tools that it has for the agent. They are asked for once and outlive the engine, so what they remember lasts, and
   * what may change is looked up when one runs.
   */
  tools?(sessionId: string): SessionToolFamily | readonly SessionToolFamily[]
  /** Tools of others that come late, fail or change, such as those of MCP servers. Each search asks anew. */
  lateTools?(sessionId: string): readonly LateToolFamily[]
  /** Told of every event of the engine, after the session's state has followed it. */
  onEngineEvent?(sessionId: string, event: CoreSessionEvent): void | Promise<void>
  /**
   * Asked after the agent's last word. A promise keeps the turn open, and the agent goes on with what it brings. It has to
   * settle at once when the signal is aborted: a person has written something, which the agent gets first, or has stopped
   * the turn. The first promise is the one that is waited for.
   */
  keepTurnOpen?(sessionId: string, signal: AbortSignal): Promise<ApplicationPrompt | undefined> | undefined
  /**
   * Told of all that a session is charged for: each turn once it is over, also one whose process has died meanwhile, and what
   * models have done beside the turns.
   */
  onUse?(sessionId: string, use: TokenUse, turns: 0 | 1): void | Promise<void>
  /**
   * A process has died in a turn of the session, which nobody can end any more. The session does not wait for what this does,
   * but the next start calls it again if this one is killed meanwhile.
   */
  onTurnCut?(sessionId: string): void | Promise<void>
  /**
   * The session rests after this turn. The answer begins the next one, unless a person has stopped the session, and the
   * other modules are asked after that.
   */
  onTurnAtRest?(
    sessionId: string,
    turn: TurnStamp,
  ): ApplicationPrompt | undefined | void | Promise<ApplicationPrompt | undefined | void>
  /** The turn that its answer was to begin could not, for example since the model's provider is gone. */
  onTurnRefused?(sessionId: string, error: unknown): void
  /**
   * Answers an agent in the person's place, where nobody is there to ask. Nothing leaves it to the person, or to another
   * module. The call is there when they would have to allow it.
   */
  answerInstead?(request: RequestEvent, call?: ToolCallRequest): StandInAnswer | undefined
  /** What stood behind these messages was taken back, from a time on, and the agent must not hear of it any more. */
  onConversationCut?(sessionId: string, messages: readonly ProviderMessage[], since: number): void | Promise<void>
  /** Whether something is at work that would not survive the engine. */
  isBusy?(sessionId: string): boolean
  /** The engine no longer holds the session. */
  onEngineReleased?(sessionId: string): void
  /**
   * The session is about to be stopped. Nothing may begin its next turn by itself any more, also where the engine then cannot
   * be stopped.
   */
  beforeStop?(sessionId: string): void
  /**
   * Ends what else runs for the session, such as terminals. It fails as long as something may still write, and then a
   * deletion waits.
   */
  close?(sessionId: string, reason: 'deleted' | 'stopped'): void | Promise<void>
  /** Removes what it keeps for a session that is deleted. */
  removal?: SessionRemoval
  dispose?(): void | Promise<void>
}

/** A message on its way to an agent. */
export interface SessionMessage extends ChannelRequest<'session:send'> {
  /** Set when the application itself starts the turn, and not a person: the key of the text by which it is shown. */
  label?: string
  labelValues?: ApplicationPrompt['labelValues']
}

/** A text for the agent alone. Either `confirm` or `giveBack` is called, once. */
export interface SessionNote {
  text: string
  form?: NoteForm
  /** The agent has it, and no crash can lose it any more. */
  confirm?(): void
  /** The note did not reach the agent, and has to be said again. */
  giveBack?(): void
}

export interface SessionRemoval {
  /** The name that reports of deletions say, such as "turns". */
  name: string
  /** What is to be removed, noted before the session goes. Without this function, it is the session's id. */
  listTargets?(session: SessionRecord, options: { removeWorktree: boolean }): readonly string[]
  /** Is repeated after a failure and after a crash, so nothing left to remove is a success. */
  remove(targets: readonly string[]): void | Promise<void>
}
