import { formatError, parseMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { WantedModel } from './agentModel.ts'

/** What a file says of an agent to which others can hand work. */
export interface ConfiguredAgentConfig {
  name: string
  description: string
  /** The best first. The session's own when there are none. */
  models: WantedModel[]
  /** For the session's own model, where `models` is empty. */
  reasoningEffort?: string
  /** All of the session when absent. */
  tools?: string[]
  skills?: string[]
  maxIterations?: number
  systemPrompt: string
  /** Narrows what its parent may touch, in texts of path rules and in folders. */
  permissions?: { rules: string[]; read: string[]; write: string[] }
}

const text = z.string().trim().min(1)
/** People also write "tools: read_files, search". */
const names = z
  .union([z.array(z.string()), z.string().transform((list) => list.split(','))])
  .transform((list) => list.map((name) => name.trim()).filter((name) => name !== ''))
const model = z.object({
  providerId: text.optional(),
  modelId: text.optional(),
  reasoningEffort: text.optional(),
})
const ruleList = z.union([z.array(z.string()), z.string().transform((rule) => [rule])]).default([])

const Frontmatter = model.extend({
  name: text,
  description: text,
  models: z.array(model).optional(),
  tools: names.optional(),
  skills: names.optional(),
  maxIterations: z.int().positive().optional(),
  permisos: z.object({ reglas: ruleList, leer: ruleList, escribir: ruleList }).optional(),
})

/** Reads a profile's file, or says what is wrong with it. */
export function parseConfiguredAgentConfig(content: string): ConfiguredAgentConfig {
  const { data, body, hadFrontmatter, parseError } = parseMarkdownFrontmatter(content)
  if (parseError !== undefined) throw new AgentConfigError(parseError, 'yaml', { detail: parseError })
  if (!hadFrontmatter) {
    throw /^\uFEFF?---[ \t]*\r?\n/.test(content)
      ? new AgentConfigError('Missing closing YAML frontmatter delimiter in agent config file.', 'notClosed')
      : new AgentConfigError('Missing YAML frontmatter block in agent config file.', 'noFrontmatter')
  }
  const { providerId, modelId, reasoningEffort, models: list, permisos, ...config } = readFrontmatter(data)
  const older = { ...(providerId && { providerId }), ...(modelId && { modelId }) }
  const hasOlder = Object.keys(older).length > 0
  if (list && hasOlder) {
    const message = 'Agent config sets both `models` and `providerId`/`modelId`; keep only `models`.'
    throw new AgentConfigError(message, 'twoModels')
  }
  const models = list ?? (hasOlder ? [older] : [])
  const systemPrompt = body.trim()
  if (systemPrompt === '') throw new AgentConfigError('Missing system prompt body in agent config file.', 'noPrompt')
  return {
    ...config,
    models: models.map((entry) => ({ ...(reasoningEffort && { reasoningEffort }), ...entry })),
    ...(reasoningEffort && models.length === 0 && { reasoningEffort }),
    ...(permisos && { permissions: { rules: permisos.reglas, read: permisos.leer, write: permisos.escribir } }),
    systemPrompt,
  }
}

function readFrontmatter(data: Record<string, unknown>): z.output<typeof Frontmatter> {
  const { success, data: frontmatter, error } = Frontmatter.safeParse(data)
  if (success) return frontmatter
  const [{ path, message } = { path: [], message: formatError(error) }] = error.issues
  const field = path.join('.')
  if (path[0] !== undefined && data[String(path[0])] === undefined) {
    throw new AgentConfigError(`"${field}" is missing.`, 'missing', { field })
  }
  throw new AgentConfigError(`"${field}": ${message}`, 'field', { field, detail: message })
}

/** Says what is wrong with such a file. Programs that speak other languages go by its code. */
export class AgentConfigError extends Error {
  readonly code: string
  readonly params: Record<string, unknown> | undefined

  constructor(message: string, code: string, params?: Record<string, unknown>) {
    super(message)
    this.code = code
    this.params = params
  }
}
