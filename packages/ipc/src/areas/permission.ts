import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues, textList } from '../setting.ts'
import { PathGrant } from './approval.ts'

/** A tool that may run unasked in a project. With a pattern, only that very command, or that site in the web. */
export interface AlwaysAllowEntry {
  toolName: string
  /** Who brings the tool, such as "mcp:files" or "plugin:ops"; absent for the application's own. */
  owner?: string
  commandPattern?: string
}

/**
 * What a person has answered with "This session": a tool, one command of it, what it reads, single steps that it wanted to
 * be sure of, or a path.
 */
export const SessionAllowance = z.union([
  PathGrant,
  z.strictObject({
    toolName: z.string().min(1),
    owner: z.string().optional(),
    commandPattern: z.string().optional(),
    isStep: z.literal(true).optional(),
    onlyReads: z.literal(true).optional(),
  }),
])
export type SessionAllowance = z.infer<typeof SessionAllowance>

/** What may be touched, and what is asked about or refused. */
interface AccessDescription {
  roots: { path: string; origin: string; access: 'read' | 'write'; fileOnly?: true }[]
  rules: { kind: string; pattern: string; action: string; origin: string; locked?: true }[]
}

/** A rule or a rules file that does not count, or only in part. */
export interface ScopeError {
  origin: 'project' | 'user'
  /** The rule, or the name of the file. */
  text: string
  message: string
}

/** The folders and rules that a session's agent is held to. */
export interface ScopeSnapshot extends AccessDescription {
  outsideAction: 'allow' | 'ask' | 'deny'
  /** The preset that it matches. Absent once it was tuned by hand. */
  quick?: string
  errors: ScopeError[]
  /**
   * What the project's own rules file would open beyond the project. It counts from the moment when the person trusts this
   * very content.
   */
  projectRules?: AccessDescription & { projectPath: string; sha256: string; trusted: boolean }
}

/** Commands that run unasked. */
export const allowedCommands = setting('permissions.bashAllow', { schema: textList, default: [] })

/**
 * Commands that never run. They stop mistakes, not intent, since there is always another way to write a command; interfaces
 * say so beside them.
 */
export const deniedCommands = setting('permissions.bashDeny', { schema: textList, default: [] })

export const QUICK_SCOPES = ['estricto', 'normal', 'confiado'] as const

/** The preset for what agents may touch. */
export const quickScopeName = setting('permissions.quickScope', { schema: z.enum(QUICK_SCOPES), default: 'normal' })

/** The person's own rules for paths, which come on top of the preset. */
export const pathRules = setting('permissions.pathRules', { schema: textList, default: [] })

/**
 * Whether a model looks at each call that a session's mode lets run unasked. It can only send the call to the person.
 */
export const auxiliaryRiskClassifier = setting('permissions.auxiliaryRiskClassifier', {
  schema: z.boolean(),
  default: false,
  mustBeValid: true,
})

const ProjectInput = z.strictObject({ projectPath: z.string().min(1) })

const inWindow = { permission: LOCAL, remote: 'local-only' } as const

export const permissionChannels = {
  'permission:scopeGet': channel(
    { permission: LOCAL, remote: ofSession('read') },
    SessionInput,
  ).answers<ScopeSnapshot>(),
  'permission:alwaysAllowList': channel(inWindow, ProjectInput).answers<AlwaysAllowEntry[]>(),
  /** Answers whether there was such an entry. */
  'permission:alwaysAllowRevoke': channel(
    inWindow,
    ProjectInput.extend({
      toolName: z.string().min(1),
      owner: z.string().optional(),
      command: z.string().optional(),
    }),
  ).answers<boolean>(),
  'permission:sessionAllowedList': channel(inWindow, SessionInput).answers<SessionAllowance[]>(),
  /** Counts from the next call on. */
  'permission:sessionAllowedRevoke': channel(
    inWindow,
    SessionInput.extend({ allowance: SessionAllowance }),
  ).answers<void>(),
  'permission:trustProjectRules': channel(
    inWindow,
    ProjectInput.extend({ sha256: z.string().regex(/^[0-9a-f]{64}$/), trusted: z.boolean() }),
  ).answers<void>(),
} satisfies ChannelArea<'permission'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof permissionChannels> {}
  interface EventPayloads {
    /** The person has confirmed something that a project brings, such as its rules or a hook, or does so no longer. */
    'confirmation-changed': { kind: string }
  }
  interface SessionEventPayloads {
    'session-allowance-revoked': SessionAllowance
  }
  interface Settings extends SettingValues<
    | typeof allowedCommands
    | typeof deniedCommands
    | typeof quickScopeName
    | typeof pathRules
    | typeof auxiliaryRiskClassifier
  > {}
}
