import type { ModelMessage } from 'ai'
import { toAiSdkMessages } from '../messages/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'

/** The messages of a request, the system prompt first, with the marks by which a provider caches them. */
export function buildRequestMessages(request: GatewayRequest, _context: ProviderCallContext): ModelMessage[] {
  return toAiSdkMessages(request.messages, request.systemPrompt, {
    providerId: request.providerId,
    includeReasoning: true,
  })
}
