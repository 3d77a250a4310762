import { z } from 'zod'
import { channel, LOCAL, ofSession, type ChannelArea } from '../contract.ts'
import type { SessionOrigin } from './session.ts'

/** "allow" counts for this call, "allow_session" for the session, "allow_always" for the project. */
export const ApprovalDecision = z.enum(['allow', 'allow_session', 'allow_always', 'deny'])
export type ApprovalDecision = z.infer<typeof ApprovalDecision>

/** Opens a folder, or one file, to the session's agent. */
export const PathGrant = z.strictObject({
  path: z.string().min(1),
  kind: z.enum(['read', 'write']),
  fileOnly: z.boolean(),
})
export type PathGrant = z.infer<typeof PathGrant>

/** A tool call that waits for a person. */
export interface ApprovalRequest {
  approvalId: string
  /** Set when a sub-agent asks: where it works, as its task says. */
  agentSessionId?: string
  toolName: string
  /** Who brings the tool, such as "mcp:files" or "plugin:ops"; absent for the application's own. */
  owner?: string
  /** The first command of the call, for tools that run commands. */
  command?: string
  /** As the model sent it, but for its secrets. */
  input: unknown
  /** Where the call acts, for tools of the built-in browser. */
  page?: ApprovalPage
  explanation: ApprovalExplanation
  /** The offered choices, of which an answer names one. */
  choices?: string[]
  /** What has started the session, unless it was a person. */
  origin?: SessionOrigin
  /** How many other calls of the agent's answer will be asked about next, as it looks now. */
  following?: number
}

/** A web page, and what people call the elements to which the call's input refers, by the names of its fields. */
export interface ApprovalPage {
  title: string
  /** Without its query, which may hold a token. */
  url: string
  /** The role is that of ARIA, such as "button". */
  elements: Record<string, { role: string; name: string }>
}

/** "runsDownload" is a command that runs what it has just fetched. */
export type CommandHazard = 'deletes' | 'runsDownload'

/** What a model's look at the call came to, unless that let it pass. After some failures in a row it is asked no more. */
export type ClassifierStatus = 'restricted' | 'failed' | 'paused'

export interface ApprovalExplanation {
  category: 'network' | 'command' | 'filesystem' | 'extension' | 'other'
  /** Why a person is asked. */
  reason: 'not_always_allowed' | 'unknown_tool' | 'denylist' | 'outside_scope'
  /** One line that says what the call touches. */
  scope: string
  riskCategory?: string
  reasonCode?: string
  ruleId?: string
  /** Present when the call runs more than one. */
  commands?: { command: string; args?: string[]; /** It alone would not have been asked about. */ allowed: boolean }[]
  hazards?: CommandHazard[]
  /** A hook wants the person to decide. This is why, in its words; it may be empty. */
  review?: string
  /** The session's mode would have let the call run, but for the model that looks at such calls. */
  classifier?: { status: ClassifierStatus }
  /**
   * What an answer for the session, or for good, allows besides this call: the same path, the same input, the same commands,
   * the same sites in the web, what the tool reads, or all that it does. Paths, inputs and reading are allowed for the session
   * only. Missing when each call is asked about.
   */
  covers?: 'path' | 'input' | 'commands' | 'sites' | 'reading' | 'tool'

  /** These five are there when the call reaches a path that is not open to the session. */
  path?: string
  access?: 'read' | 'write'
  /** The folder that holds `path`. */
  directory?: string
  /** The paths that the answer opens. */
  closedPaths?: ClosedPath[]
  /** What is in the way, in Spanish only. The window says it in the person's language from `closedPaths`. */
  detail?: string

  choices?: string[]
  plan?: string
  diff?: string
}

/** A path that a session's agent may not reach unasked. */
export type ClosedPath = { path: string; access: 'read' | 'write' } & (
  | { reason: 'outside'; openFolders: string[] }
  // A rule of the person or the project, or one of the application for files that give agents more power.
  | { reason: 'rule' | 'guarded'; pattern: string }
  // Agents write only where they may read.
  | { reason: 'unreadable' }
)

export const ApprovalResolveInput = z.strictObject({
  approvalId: z.string().min(1),
  decision: ApprovalDecision,
  /** The session whose chat shows the request. Another one's stays open. */
  sessionId: z.string().min(1),
  grant: PathGrant.optional(),
  /** One of the request's choices. */
  selection: z.string().optional(),
})
export type ApprovalAnswer = z.infer<typeof ApprovalResolveInput>

export const approvalChannels = {
  'approval:resolve': channel({ permission: LOCAL, remote: ofSession('write') }, ApprovalResolveInput).answers<void>(),
} satisfies ChannelArea<'approval'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof approvalChannels> {}
  interface SessionEventPayloads {
    'approval-requested': ApprovalRequest
    /** A person has answered. */
    'approval-resolved': { approvalId: string }
  }
}
