import type { ToolCallFacts } from '@loomdesk/engine-shared'
import type { ApprovalExplanation } from '@loomdesk/ipc/areas/approval'
import { onlyDoes } from './toolPolicy.ts'

interface ToolRisk {
  category: 'read' | 'write' | 'execute' | 'network' | 'external' | 'unknown'
  reasonCode: string
  /** A cautious guess about a tool that the application does not know. */
  conservative: boolean
}

/** What kind of harm a call could do. The record of decisions keeps it in place of the call itself. */
function classifyToolRisk(facts: ToolCallFacts): ToolRisk {
  const { owner, effects, commands } = facts
  if (!effects) {
    const isExtension = owner !== 'application' && owner !== 'unknown'
    return { category: isExtension ? 'external' : 'unknown', reasonCode: 'unknown_tool', conservative: true }
  }
  // A tool without effects talks to the person or changes the session: it does not read either.
  if (effects.length > 0 && onlyDoes(facts, 'read'))
    return { category: 'read', reasonCode: 'known_read_only', conservative: false }
  if (effects.includes('run')) {
    const command = commands[0]?.command
    return command !== undefined && webAddress.test(command) && !commandIsLoopback(command)
      ? { category: 'network', reasonCode: 'network_command', conservative: false }
      : { category: 'execute', reasonCode: 'shell_command', conservative: false }
  }
  if (effects.includes('network')) {
    return { category: 'network', reasonCode: 'network_access', conservative: false }
  }
  return { category: 'write', reasonCode: 'filesystem_write', conservative: false }
}

/** What the approval card says of a call. Nothing in it quotes the call, since the record of decisions keeps it, too. */
export function explainApproval(toolName: string, facts: ToolCallFacts): ApprovalExplanation {
  const risk = classifyToolRisk(facts)
  return {
    category: toCardCategory(risk, facts),
    reason: risk.conservative ? 'unknown_tool' : 'not_always_allowed',
    scope: toolName,
    riskCategory: risk.category,
    reasonCode: risk.reasonCode,
  }
}

/** Whether a command names web addresses, and only such of this machine. Private networks are not this machine. */
function commandIsLoopback(command: string | undefined): boolean {
  const addresses = command?.match(webAddresses) ?? []
  return addresses.length > 0 && addresses.every((address) => loopbackHost.test(URL.parse(address)?.hostname ?? ''))
}

const webAddress = /https?:\/\//i
const webAddresses = /https?:\/\/[^\s'"<>]*/gi
const loopbackHost = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/

function toCardCategory({ category }: ToolRisk, { targets }: ToolCallFacts): ApprovalExplanation['category'] {
  if (category === 'network') return 'network'
  if (category === 'execute') return 'command'
  if (category === 'external') return 'extension'
  return targets === 'unknown' || targets.length > 0 ? 'filesystem' : 'other'
}
