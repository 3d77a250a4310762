/*
 * Builds a pair of agent tools: one lists the resources of a server, the other reads one of them
 * by a URI from that list. Both send their request through `ask`, which limits the wait and
 * cancels what is left over. The answer then goes as text blocks through `boundMcpOutput`,
 * together with the artifact store.
 */
import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  type ToolDeclaration,
  withTimeout,
} from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ToolArtifactStore } from '../artifacts/index.ts'
import type { McpManager } from './mcpManager.ts'
import { boundMcpOutput, describeResource } from './mcpOutput.ts'

const LONGEST_URI = 8_192
/**
 * The ceiling for `timeoutMs` is also the limit of the tools themselves, so a permitted wait is
 * never longer than the tool's own.
 */
const LONGEST_WAIT_MS = 120_000

const server = z.string().regex(/\S/).describe('The name of the MCP server.')
const timeoutProblem = 'MCP resource timeoutMs must be an integer between 1 and 120000.'
/**
 * Without a value the wait is 10000 ms. 0, 1.5 and 120001 all fail with the same message, which
 * names the range.
 */
const timeoutMs = z
  .number()
  .int(timeoutProblem)
  .min(1, timeoutProblem)
  .max(LONGEST_WAIT_MS, timeoutProblem)
  .default(10_000)
const listSchema = z.object({ server, timeoutMs })
const readSchema = listSchema.extend({ uri: z.string().regex(/\S/).describe('As mcp_resource_list gives it.') })

interface Needs {
  provider: Pick<McpManager, 'listResources' | 'readResource'>
  artifactStore: Pick<ToolArtifactStore, 'redact' | 'write'>
}

/** A server may read anything for them, so people are asked as for its tools. */
const declaration: ToolDeclaration = { owner: 'application', effects: ['run'] }

/** What servers offer to read beside their tools. */
export function createMcpResourceTools({ provider, artifactStore }: Needs): AgentTool[] {
  return [
    createTool({
      name: 'mcp_resource_list',
      description: 'List the resources that an MCP server offers to read, such as files, tables or documents.',
      inputSchema: listSchema,
      declaration,
      timeoutMs: LONGEST_WAIT_MS,
      async execute({ server, timeoutMs }, context) {
        const resources = await ask((signal) => provider.listResources(server, signal), timeoutMs, context)
        return boundMcpOutput([{ type: 'text', text: JSON.stringify(resources) }], context, artifactStore)
      },
    }),
    createTool({
      name: 'mcp_resource_read',
      description: 'Read a resource of an MCP server by its URI.',
      inputSchema: readSchema,
      declaration,
      timeoutMs: LONGEST_WAIT_MS,
      async execute({ server, uri, timeoutMs }, context) {
        // Comes before the request, so a malformed URI costs the server nothing.
        validateResourceUri(uri)
        const contents = await ask((signal) => provider.readResource(server, uri, signal), timeoutMs, context)
        const blocks = contents.map((content) => ({ type: 'text' as const, text: describeResource(content) }))
        return boundMcpOutput(blocks, context, artifactStore)
      },
    }),
  ]
}

/** A request that nobody waits for any longer is cancelled, or the server's next one would wait behind it. */
async function ask<Answer>(
  request: (signal: AbortSignal) => Promise<Answer>,
  timeoutMs: number,
  { signal }: AgentToolContext,
): Promise<Answer> {
  const end = new AbortController()
  // The request stops for either reason: the agent's call is cancelled, or the wait below is over.
  // A context without a signal leaves just the second.
  const answer = request(signal ? AbortSignal.any([signal, end.signal]) : end.signal)
  try {
    return await withTimeout(answer, timeoutMs, 'The MCP server has not answered in time.')
  } finally {
    // Runs after an answer, an error and a timeout alike. On a timeout, this is what tells the
    // request to stop.
    end.abort()
  }
}

function validateResourceUri(uri: string): void {
  if (uri.length > LONGEST_URI) throw new Error(`MCP resource URI exceeds the ${LONGEST_URI}-character limit.`)
  if (!URL.canParse(uri)) throw new Error(`MCP resource URI is invalid: ${uri}`)
}
