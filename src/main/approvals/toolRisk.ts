import { extractToolTargets } from '@loomdesk/engine-core'
import type { ApprovalExplanation } from '@loomdesk/ipc/areas/approval'
import { isFileWriteTool, toolReadsOnly } from './toolPolicy.ts'

interface ToolRisk {
  category: 'read' | 'write' | 'execute' | 'network' | 'external' | 'unknown'
  reasonCode: string
  /** A cautious guess about a tool that the application does not know. */
  conservative: boolean
}

interface ToolCall {
  toolName: string
  input: unknown
  /** The first command of the call, for tools that run commands. */
  command?: string
}

/** What kind of harm a call could do. The record of decisions keeps it in place of the call itself. */
function classifyToolRisk({ toolName, input, command }: ToolCall): ToolRisk {
  if (toolReadsOnly(toolName, input)) return { category: 'read', reasonCode: 'known_read_only', conservative: false }
  if (isFileWriteTool(toolName) || applicationTools.has(toolName)) {
    return { category: 'write', reasonCode: 'filesystem_write', conservative: false }
  }
  if (toolName === 'run_commands') {
    return command !== undefined && webAddress.test(command) && !commandIsLoopback(command)
      ? { category: 'network', reasonCode: 'network_command', conservative: false }
      : { category: 'execute', reasonCode: 'shell_command', conservative: false }
  }
  const category = extensionToolName.test(toolName) ? 'external' : 'unknown'
  return { category, reasonCode: 'unknown_tool', conservative: true }
}

/** What the approval card says of a call. Nothing in it quotes the call, since the record of decisions keeps it, too. */
export function explainApproval(toolName: string, command: string | undefined, input: unknown): ApprovalExplanation {
  const risk = classifyToolRisk({ toolName, input, command })
  return {
    category: toCardCategory(risk, toolName, input),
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

/** They change what the application keeps, and no file of the project. */
const applicationTools: ReadonlySet<string> = new Set(['loom_config', 'enter_plan_mode', 'exit_plan_mode'])

/** The forms in which tools of MCP servers, plugins and remote hosts are named. */
const extensionToolName = /__|\.|^(?:mcp|plugin|remote)_/

const webAddress = /https?:\/\//i
const webAddresses = /https?:\/\/[^\s'"<>]*/gi
const loopbackHost = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/

function toCardCategory({ category }: ToolRisk, toolName: string, input: unknown): ApprovalExplanation['category'] {
  if (category === 'network') return 'network'
  if (category === 'execute') return 'command'
  if (category === 'external') return 'extension'
  const { targets, unknownTarget } = extractToolTargets(toolName, input, '.')
  return targets.length > 0 || unknownTarget ? 'filesystem' : 'other'
}
