import { type AgentTool, isAiSdkContentBlockArray, isRecord, normalizeToolInputSchema } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { SessionServices } from './sessionServices.ts'
import type { SubjectTools } from './subjectTools.ts'

/** A tool for a program that runs an agent by itself, and reads nothing but text. */
interface ProviderTool<Schema> {
  description: string
  inputSchema: Schema
  execute: (input: unknown) => Promise<string>
}

interface Needs extends Pick<SessionServices, 'engine'> {
  subjectTools: SubjectTools
}

const callInput = z.object({ name: z.string(), input: z.unknown() })

/** Hands a session's tools to models that bring an agent of their own, such as command-line programs. */
export class ProviderTools {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * The session's tools for a bridge that asks for no approvals: the engine asks about each call. The session has to be
   * live.
   */
  async bridgeableSessionTools(sessionId: string): Promise<Record<string, ProviderTool<AgentTool['inputSchema']>>> {
    const { engine, subjectTools } = this.#needs
    const call = (name: string, input: unknown) => engine.engine.executeExternalTool(sessionId, name, input)
    const tools = subjectTools.list(sessionId).map(({ name, description, inputSchema }) => {
      return [name, { description, inputSchema, execute: async (input: unknown) => toText(await call(name, input)) }]
    })
    const search = (await engine.engine.listSessionTools(sessionId)).find(({ name }) => name === 'tool_search')
    return {
      ...Object.fromEntries(tools),
      internal_tool_search: {
        description: search?.description ?? '',
        inputSchema: search?.inputSchema ?? {},
        execute: async (input) => toText(await this.#addSchemas(sessionId, await call('tool_search', input))),
      },
      internal_tool_call: {
        description: 'Runs a tool that internal_tool_search has found.',
        inputSchema: normalizeToolInputSchema(z.toJSONSchema(callInput)),
        async execute(given) {
          const { name, input } = callInput.parse(given)
          return toText(await call(name, input))
        },
      },
    }
  }

  /** The session's tools for a server that itself asks for the approval of each call. */
  mcpSessionTools(sessionId: string): Record<string, ProviderTool<z.ZodType>> {
    const context = { sessionId, agentId: 'claude-code', iteration: 0 }
    const tools = this.#needs.subjectTools.list(sessionId).map(({ name, description, schema, execute }) => {
      if (!schema) throw new Error(`Tool "${name}" has no MCP schema.`)
      const tool: ProviderTool<z.ZodType> = {
        description,
        inputSchema: schema,
        execute: async (input) => toText(await execute(input, context)),
      }
      return [name, tool]
    })
    return Object.fromEntries(tools)
  }

  /** Adds the schemas of loaded tools. Without the engine's list, the program would not know how to call them. */
  async #addSchemas(sessionId: string, result: unknown): Promise<unknown> {
    if (!isRecord(result) || !Array.isArray(result.tools)) return result
    const active = await this.#needs.engine.engine.listSessionTools(sessionId)
    const tools = result.tools.flatMap((entry: unknown) => {
      const { name, headlessToolNames = [name], loaded } = foundEntry.parse(entry)
      if (!loaded) return [entry]
      return active.flatMap((tool) => (headlessToolNames.includes(tool.name) ? [{ ...tool, loaded }] : []))
    })
    return { ...result, tools, executionTool: 'internal_tool_call' }
  }
}

const foundEntry = z.object({
  name: z.string(),
  headlessToolNames: z.array(z.string()).optional(),
  loaded: z.boolean(),
})

/** Leaves images out. Where one was stored, the text beside it says where. */
function toText(result: unknown): string {
  if (typeof result === 'string') return result
  if (!isAiSdkContentBlockArray(result)) return JSON.stringify(result ?? null)
  const texts = result.flatMap((block) => (block.type === 'text' ? [block.text] : []))
  if (texts.length === 0) throw new Error('The tool answered with only non-text content.')
  return texts.join('\n')
}
