import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'

export type Ask = <C extends ChannelName>(channel: C, ...input: ChannelArguments<C>) => Promise<ChannelAnswer<C>>

/** What everybody may change at once, whatever session they come from. */
export interface CommonPlace {
  /** Where repositories can be made. */
  home: string
  dataDir: string
  /** A folder of a project. */
  folder: string
  projectId: string
  checklistId: string
  flowboardId: string
  /** Its agent calls the tools that it is told to call. */
  toolUserId: string
}

/** Where things are made. */
export interface Place extends CommonPlace {
  ask: Ask
  sessionId: string
}

export const VAULT_PASSWORD = 'the password of the vault'

export function requireSuccess<Result extends { ok: boolean }>(result: Result): Extract<Result, { ok: true }> {
  if (!result.ok) throw new Error(`Refused: ${JSON.stringify(result)}`)
  return result as Extract<Result, { ok: true }>
}
