import type { ReasoningRequest } from '@loomdesk/engine-shared'

/** Lays what a session chose over what is stored for its provider. */
export function resolveReasoningSettings(
  config: { thinking?: unknown; reasoningEffort?: unknown },
  storedReasoning: ReasoningRequest | undefined,
): ReasoningRequest | undefined {
  const { thinking, reasoningEffort } = config
  if (typeof thinking !== 'boolean' && typeof reasoningEffort !== 'string') return storedReasoning
  return {
    ...storedReasoning,
    ...(typeof thinking === 'boolean' && { enabled: thinking }),
    ...(typeof reasoningEffort === 'string' && { effort: reasoningEffort }),
  }
}
