import type { ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import type { ProviderRecord } from '../providerRecord.ts'

/** A model as its provider describes it now. */
export interface DiscoveredModel {
  id: string
  displayName?: string
  /** The context window in tokens. */
  contextLength?: number
  reasoning?: ReasoningSupport
  /** Where a provider publishes levels but not whether thinking can be switched off. */
  reasoningEfforts?: string[]
  /** Some of "text", "images" and "tools". */
  capabilities?: string[]
  /** Where it runs, if its server only passes the conversation on. */
  remoteHost?: string
}

export interface DiscoveryRequest {
  record: ProviderRecord
  apiKey?: string
  signal?: AbortSignal
  /** Set when a person tests the connection. Failures are then reported, also where the catalogue could stand in. */
  isTest?: boolean
}

/** What a request for the list sends along: the key as chats do, and what the person has added. */
export function readHeaders({ record, apiKey }: DiscoveryRequest): Record<string, string> | undefined {
  return apiKey ? { ...record.headers, authorization: `Bearer ${apiKey}` } : record.headers
}
