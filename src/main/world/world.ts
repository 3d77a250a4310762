import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import type { DiagnosticStage, SystemComponent } from '@loomdesk/engine-shared'
import type { Setting } from '@loomdesk/ipc'
import type { ApprovalGate, ApprovalNeeds, GuardedPath, OpenFolder } from '../approvals/index.ts'
import type { Confirmations } from '../confirmations/index.ts'
import type { FolderStore } from '../folders/index.ts'
import type { Dispatch, ServedChannel } from '../ipc/index.ts'
import type { PermissionGate } from '../permissions/index.ts'
import type { ConfiguredAgent } from '../profiles/index.ts'
import type { openProviders, ProviderStore } from '../providers/index.ts'
import type { SecretStore } from '../secrets/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import type { DoctorProbe } from '../system/index.ts'

/** What the application has for a service that no other one needs. Each service takes from it what it names. */
export interface World extends ServiceBase {
  sessions: SessionManager
  approvals: ApprovalGate
  permissions: PermissionGate
  /** What the person has confirmed of all that their projects bring. */
  confirmations: Confirmations
  /** Keeps passwords, keys and tokens. */
  secrets: SecretStore
  providers: ProviderStore
  /** The folders of the sidebar. */
  folders: FolderStore
  /** Keeps what sessions produce beside their conversation. */
  artifactStore: ToolArtifactStore
  /** Asks a model one question outside of any session. */
  askOnce: ReturnType<typeof openProviders>['askOnce']
  /**
   * Asks a question that concerns one session. The model chosen for such work answers, else the session's own, which
   * the question names.
   */
  askHelper: ReturnType<typeof openProviders>['askHelper']
  /** The profiles that a session's agent can call. */
  listAgents(sessionId: string): readonly ConfiguredAgent[]
  /** The folders of the sidebar and of all sessions, archived ones included. */
  listKnownFolders(): string[]
  /** What must not stand in texts that agents read. */
  listSecrets(): readonly string[]
  /** The account that is signed in. */
  resolveAccountId(): string | undefined
}

/** What a service adds to the application. It opens whole, or its opening fails. */
export interface Service {
  /** What people, organisations and the service itself can choose. Interfaces reach no setting that is not listed here. */
  settings?: readonly Setting[]
  /** Answers the channels of its area: `serve(folderChannels, { … })`. */
  channels?: Readonly<Record<string, ServedChannel>>
  /** Takes part in the life of every session. */
  sessionModule?: SessionModule
  /** Files of the service that agents must not touch unasked. The application's own folders are guarded already. */
  guards?(workspaceRoot: string): readonly GuardedPath[]
  /** Folders of the service that every agent of a project may use unasked, also one that works in a worktree. */
  opens?(projectPath: string, workspaceRoot: string): readonly OpenFolder[]
  /** Says where a call of its tools acts, if that is a web page, to the person who is asked about the call. */
  describePage?: ApprovalNeeds['describePage']
  /** Tells people who look for the reason of a problem whether it has what it needs. */
  probes?: readonly DoctorProbe[]
  /** Describes how the service's part of one session stands, for people who look for the reason of a problem. */
  diagnose?(sessionId: string): SystemStages
  /** Removes what it keeps for a project that is deleted. The project's sessions have gone by then. */
  projectRemoval?: ProjectRemoval
  /**
   * Begins what neither the window nor the first requests wait for. These may come before it, so it leaves alone what they
   * have begun. A failure is logged. Where the disk was full, it is called again until it succeeds.
   */
  start?(application: { dispatch: Dispatch }): void | Promise<void>
  /**
   * Closes what the service has opened. No request comes any more, but agents may still be ending. All services close at once;
   * see `SessionModule` for what outlives the sessions.
   */
  dispose?(): unknown
}

/** Something that keeps data of projects, such as their plans. */
export interface ProjectRemoval {
  /** The name for the log. */
  name: string
  /** Is repeated after a failure and after a crash, so nothing left to remove is a success. */
  remove(projectId: string): void | Promise<void>
}

export type SystemStages = Partial<Record<SystemComponent, DiagnosticStage>>
