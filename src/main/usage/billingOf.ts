/*
 * Sorts an account by how it signs in and, only for API keys, by whether its address, or else its
 * type's default, is local.
 */
import type { Billing } from '@loomdesk/ipc/areas/usage'
import { getDefaultBaseUrl, isLocalEndpoint, type ProviderRecord } from '../providers/index.ts'

type Account = Pick<ProviderRecord, 'authMode' | 'baseUrl' | 'type'>

/** Who pays for the tokens of an account. */
export function billingOf({ authMode, baseUrl, type }: Account): Billing {
  if (authMode !== 'api-key') return 'subscription'
  return isLocalEndpoint(baseUrl ?? getDefaultBaseUrl(type)) ? 'local' : 'api'
}
