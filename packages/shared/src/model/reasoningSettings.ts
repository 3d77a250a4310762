import type { ReasoningRequest } from '../messages/index.ts'

/** Lays a session's choice over the reasoning settings that are stored for its provider. */
export function resolveReasoningSettings(
  session: { thinking?: boolean; reasoningEffort?: string },
  stored: ReasoningRequest | undefined,
): ReasoningRequest | undefined {
  const { thinking, reasoningEffort } = session
  if (thinking === undefined && reasoningEffort === undefined) return stored
  return {
    ...stored,
    ...(thinking !== undefined && { enabled: thinking }),
    ...(reasoningEffort !== undefined && { effort: reasoningEffort }),
  }
}
