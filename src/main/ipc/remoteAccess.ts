import { type RemoteScope, scopeMatches } from '@loomdesk/access'
import type { ChannelContract, RemoteRule } from '@loomdesk/ipc'

/** Throws unless the device holds every scope that the request needs. What the contract does not open stays closed. */
export function assertRemoteAccess(
  channel: string,
  contract: ChannelContract,
  argument: unknown,
  scopes: readonly string[] | undefined,
): void {
  if (!scopes) throw new Error('Remote authorization scopes are required')
  if (contract.remote === 'local-only') throw new Error(`Remote channel is local-only: ${channel}`)
  const required = listRequiredScopes(contract, argument)
  if (required.length === 0) throw new Error(`Remote channel is not authorized: ${channel}`)
  const isAllowed = required.every((needed) => scopes.some((held) => scopeMatches(held, needed)))
  if (!isAllowed) throw new Error(`Remote device is not authorized for ${required.join(', ')}`)
}

function listRequiredScopes({ remote, input }: ChannelContract, argument: unknown): readonly RemoteScope[] {
  if (typeof remote !== 'function') return remote && remote !== 'local-only' ? [remote] : []
  const { success, data } = input.safeParse(argument)
  // Nobody can tell what a malformed request is about.
  return success ? (remote as Extract<RemoteRule<unknown>, Function>)(data) : []
}
