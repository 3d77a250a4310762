import { isAbsolute, parse, resolve } from 'node:path'
import { declareBuiltinTool } from '@loomdesk/engine-core/tools'
import { type AgentToolContext, describeToolCall } from '@loomdesk/engine-shared'
import { type ApprovalGate, toEngineToolName } from '../approvals/index.ts'

/** What another program's agent wants to do. */
interface OutsideCall {
  tool: string
  input: Readonly<Record<string, unknown>>
  /** The folder where the other program works. */
  folder: string
}

/** Answers why the call must not run. Nothing when it may. */
export type JudgeOutsideCall = (call: OutsideCall) => Promise<string | undefined>

/**
 * Has the session that sends a message answer for what follows from it: its mode, its rules and its person decide as if its
 * own agent had made the call.
 */
export function judgeFor(
  approvals: Pick<ApprovalGate, 'approve'>,
  { sessionId, signal }: Pick<AgentToolContext, 'sessionId' | 'signal'>,
): JudgeOutsideCall {
  return async (call) => {
    const { toolName, input, folder } = toEngineCall(call)
    const facts = describeToolCall(declareBuiltinTool(toolName, folder), input)
    const answer = await approvals.approve({ sessionId, toolName, input, facts, signal })
    if (signal?.aborted) return 'The message was stopped.'
    return answer.approved ? undefined : answer.reason || 'The user has refused this.'
  }
}

/** Rules and cards know the tools of the engine. Any other call is one that nobody knows, and is asked about. */
function toEngineCall({ tool, input, folder }: OutsideCall) {
  // A server of another program must not pass for this application's own.
  const toolName = tool.startsWith('mcp__') ? tool : toEngineToolName(tool)
  const { file_path: path, pattern } = input
  switch (tool) {
    case 'Bash':
      return { toolName, input: { commands: [input.command] }, folder }
    case 'Read':
      return { toolName, input: { files: [{ path }] }, folder }
    case 'Write':
      return { toolName, input: { path, new_text: input.content }, folder }
    case 'Edit':
      return { toolName, input: { path, old_text: input.old_string, new_text: input.new_string }, folder }
    case 'Glob':
    case 'Grep':
      return { toolName, input: { queries: [pattern] }, folder: findSearchedFolder(tool, input, folder) }
    default:
      return { toolName, input, folder }
  }
}

function findSearchedFolder(tool: string, { path, pattern }: OutsideCall['input'], folder: string): string {
  const leavesFolder = tool === 'Glob' && typeof pattern === 'string' && (isAbsolute(pattern) || pattern.includes('..'))
  if (leavesFolder) return parse(folder).root
  return typeof path === 'string' ? resolve(folder, path) : folder
}
