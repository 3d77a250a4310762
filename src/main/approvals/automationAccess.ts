import type { PathScope } from '@loomdesk/engine-core/access'
import { localizedText } from '@loomdesk/ipc'
import { classifyShellCommands, type CommandRules } from './commandRules.ts'
import type { ToolCallRequest } from './approvalService.ts'
import type { StandInAnswer } from './openRequests.ts'
import { findPossibleCommands } from './toolCommands.ts'
import { classifyToolPaths } from './toolPolicy.ts'

/** What the run of an automation may do. */
export interface AutomationTicket {
  scheduleId: string
  projectPath?: string
  /** The folder where the run works: the project, or one in it. */
  cwd?: string
  /** The only tools that it may use. All of them when absent. */
  tools?: readonly string[]
}

interface AccessRequest {
  call: Omit<ToolCallRequest, 'sessionId'>
  /** Absent when no automation is at work in the session. */
  ticket: AutomationTicket | undefined
  commandRules: CommandRules
  buildScope: () => PathScope
}

interface AutomationAccess {
  approved: boolean
  /** The reason for the record of decisions. */
  reason:
    | 'allowed'
    | 'no_ticket'
    | 'denylist_rule'
    | 'secrets_unattended'
    | 'undeclared_tool'
    | 'person_required'
    | 'scope_outside'
  /** The reason for the agent. */
  detail: string
}

interface Needs {
  resolveTicket: (sessionId: string) => AutomationTicket | undefined
  /** What the session may touch. */
  buildScope: (sessionId: string) => PathScope
  readCommandRules: () => CommandRules
}

/** Refused in unattended runs, where nobody watches what becomes of the secret. */
const SECRET_TOOLS: ReadonlySet<string> = new Set(['secrets_generate', 'browser_type_secret', 'secrets_run'])

/** Answers at once what a person would be asked, by the rules of this moment. */
export function createAutomationApproval({ resolveTicket, buildScope, readCommandRules }: Needs) {
  return (call: ToolCallRequest): StandInAnswer => {
    const { approved, reason, detail } = decideAutomationToolAccess({
      call,
      ticket: resolveTicket(call.sessionId),
      commandRules: readCommandRules(),
      buildScope: () => buildScope(call.sessionId),
    })
    return { decision: approved ? 'allow' : 'deny', ruling: { reason, detail } }
  }
}

/** Decides about a tool call where nobody is there to ask. A command may run unless a rule forbids it. */
function decideAutomationToolAccess({ call, ticket, commandRules, buildScope }: AccessRequest): AutomationAccess {
  const { toolName, input, facts, requireConfirmation, review } = call
  const refuse = (reason: AutomationAccess['reason'], detail: string) => ({ approved: false, reason, detail })

  if (!ticket)
    return refuse(
      'no_ticket',
      localizedText('No automation works in this session any more.', 'automationRefusal.ended'),
    )
  if (classifyShellCommands(findPossibleCommands(facts, input), commandRules) === 'deny') {
    return refuse('denylist_rule', localizedText('A rule of the user forbids this command.', 'automationRefusal.rule'))
  }
  if (SECRET_TOOLS.has(toolName)) {
    return refuse(
      'secrets_unattended',
      localizedText(
        `"${toolName}" deals with secrets, so it is not used while nobody is there.`,
        'automationRefusal.secrets',
        { tool: toolName },
      ),
    )
  }
  if (ticket.tools && !ticket.tools.includes(toolName)) {
    return refuse(
      'undeclared_tool',
      localizedText(`"${toolName}" is not among the tools of the automation.`, 'automationRefusal.tool', {
        tool: toolName,
      }),
    )
  }
  if (facts.asks === 'always' || requireConfirmation || review !== undefined) {
    return refuse(
      'person_required',
      localizedText(`"${toolName}" needs the user's yes, and nobody is there.`, 'automationRefusal.person', {
        tool: toolName,
      }),
    )
  }
  const {
    verdict,
    explanation = localizedText('Nobody knows which files it would touch.', 'automationRefusal.files'),
  } = classifyToolPaths(facts, buildScope())
  if (verdict === 'ask' || verdict === 'deny') return refuse('scope_outside', explanation)
  return { approved: true, reason: 'allowed', detail: '' }
}
