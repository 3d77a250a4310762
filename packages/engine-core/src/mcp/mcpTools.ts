/*
 * Turns the tools that one MCP server lists into tools that agents can call, and drops those that
 * fail to convert or whose schema is unfit. A call goes through the provider to the server, and
 * its answer is read and bounded before the agent gets it. Around that, success and duration go to
 * telemetry, and an error that holds validation issues is put into plain words.
 */
import {
  type AgentTool,
  type AgentToolContext,
  captureMcpToolCall,
  createTool,
  type EngineLogger,
  formatError,
  getToolContextTelemetry,
  isRecord,
  leveledLog,
  parseJson,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ToolArtifactStore } from '../artifacts/index.ts'
import { MCP_REQUEST_TIMEOUT_MS, type McpToolDescriptor } from './mcpClient.ts'
import type { McpManager, McpToolCall } from './mcpManager.ts'
import { boundMcpOutput, readMcpOutput } from './mcpOutput.ts'
import { toMcpToolName } from './mcpToolName.ts'

interface McpToolsOptions {
  provider: Pick<McpManager, 'callTool' | 'listTools'>
  serverName: string
  artifactStore: Pick<ToolArtifactStore, 'redact' | 'write'>
  logger?: EngineLogger
}

// Every request carries what is said of the tools that an agent has loaded.
const MAX_DESCRIPTION_CHARS = 4_000
/**
 * A schema cannot be cut like a description and still be valid, so a tool with a longer one is
 * dropped whole.
 */
const MAX_SCHEMA_CHARS = 100_000

/** The tools of one server, as agents call them. What no model API would take is left out. */
export async function createMcpTools(options: McpToolsOptions): Promise<AgentTool[]> {
  const descriptors = await options.provider.listTools(options.serverName)
  return descriptors.flatMap((descriptor) => {
    // A descriptor that cannot be made into a tool costs only itself, while a failed listTools
    // above rejects the whole list.
    try {
      const tool = createMcpTool(descriptor, options)
      const { inputSchema } = tool
      const isUsable = inputSchema.type === 'object' && JSON.stringify(inputSchema).length <= MAX_SCHEMA_CHARS
      return isUsable ? [tool] : []
    } catch {
      return []
    }
  })
}

function createMcpTool(descriptor: McpToolDescriptor, options: McpToolsOptions): AgentTool {
  const { provider, serverName, artifactStore, logger } = options
  const { name: toolName, description = '', inputSchema } = descriptor
  // The note about the server is added after the cut, so it survives however long the description
  // is. A blank description gives way to the tool's name.
  const text = truncateMiddleByChars(description.trim() || toolName, MAX_DESCRIPTION_CHARS, TRUNCATE_MARKER_DEFAULT)
  return createTool({
    name: toMcpToolName(serverName, toolName),
    description: `${text} (MCP server "${serverName}")`,
    inputSchema,
    // The server's own claims about its tools are not trusted, so only the owner is declared.
    declaration: { owner: `mcp:${serverName}` },
    timeoutMs: MCP_REQUEST_TIMEOUT_MS,
    execute: (input, context) => {
      // The server gets its own toolName, not the name that agents use. Input that is no record is
      // sent as no arguments.
      const call = { serverName, toolName, arguments: isRecord(input) ? input : undefined, signal: context.signal }
      return report(call, context, logger, async () =>
        boundMcpOutput(readMcpOutput(await provider.callTool(call)), context, artifactStore),
      )
    },
  })
}

async function report<Result>(
  { serverName, toolName, arguments: input = {} }: McpToolCall,
  { sessionId, runId, toolCallId, metadata }: AgentToolContext,
  logger: EngineLogger | undefined,
  call: () => Promise<Result>,
): Promise<Result> {
  const start = performance.now()
  const capture = (success: boolean) =>
    captureMcpToolCall(
      getToolContextTelemetry(metadata),
      { toolName, success, durationMs: Math.round(performance.now() - start) },
      { sessionId, runId, toolCallId, mcpServerId: serverName },
    )
  try {
    const result = await call()
    capture(true)
    return result
  } catch (error) {
    capture(false)
    const issues = readValidationIssues(error)
    if (!issues) throw error
    // Only the names of the arguments are logged, since their values may be private: { key:
    // 'secret' } leaves just ['key'].
    const details = { toolName, serverName, argumentKeys: Object.keys(input), severity: 'warn' }
    leveledLog(logger, 'debug', 'MCP tool call failed schema validation', details)
    throw new Error(`The MCP server "${serverName}" refuses the input of "${toolName}": ${issues}`, { cause: error })
  }
}

const issuesSchema = z
  .array(z.object({ message: z.string(), path: z.array(z.union([z.string(), z.number()])).default([]) }))
  .min(1)

/** Many servers answer wrong arguments with a list of issues as JSON. */
function readValidationIssues(error: unknown): string | undefined {
  const message = formatError(error)
  const start = message.indexOf('[')
  // Without a bracket in the message, data is undefined and report rethrows the error as it came.
  // An issue with path ['user', 'name'] and message 'Required' becomes "user: name: Required".
  const { data } = issuesSchema.safeParse(start === -1 ? undefined : parseJson(message.slice(start)))
  return data?.map((issue) => [...issue.path, issue.message].join(': ')).join('; ')
}
