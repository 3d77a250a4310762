import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'

/** A tool that may run unasked in a project. With a pattern, only that very command. */
export interface AlwaysAllowEntry {
  toolName: string
  commandPattern?: string
}

/** The folders and rules that a session's agent is held to. */
export interface ScopeSnapshot {
  roots: { path: string; origin: string; access: 'read' | 'write'; fileOnly?: true }[]
  rules: { kind: string; pattern: string; action: string; origin: string; locked?: true }[]
  outsideAction: 'allow' | 'ask' | 'deny'
  /** The preset that it matches. Absent once it was tuned by hand. */
  quick?: string
  errors: { origin: 'project' | 'user'; text: string; message: string }[]
  /**
   * The project's own rules file when it widens the access. Its content counts from the moment when the person trusts
   * this very content.
   */
  projectRules?: { projectPath: string; sha256: string; trusted: boolean }
}

const ProjectInput = z.strictObject({ projectPath: z.string().min(1) })

export const permissionChannels = {
  'permission:scopeGet': channel(LOCAL, z.strictObject({ sessionId: z.string().min(1) })).answers<ScopeSnapshot>(),
  'permission:alwaysAllowList': channel(LOCAL, ProjectInput).answers<AlwaysAllowEntry[]>(),
  /** Answers whether there was such an entry. */
  'permission:alwaysAllowRevoke': channel(
    LOCAL,
    ProjectInput.extend({ toolName: z.string().min(1), command: z.string().optional() }),
  ).answers<boolean>(),
  'permission:trustProjectRules': channel(
    LOCAL,
    ProjectInput.extend({ sha256: z.string().regex(/^[0-9a-f]{64}$/) }),
  ).answers<void>(),
} satisfies ChannelArea<'permission'>
