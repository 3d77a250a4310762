import { changeMarkdownFrontmatter, formatError, parseMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { ProfileDraft } from '@loomdesk/ipc/areas/profile'
import { z } from 'zod'

/** What a profile's file says of an agent. */
export interface AgentConfig extends Omit<ProfileDraft, 'scope'> {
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
export function parseConfiguredAgentConfig(content: string): AgentConfig {
  const { data, body, hadFrontmatter, parseError } = parseMarkdownFrontmatter(content)
  if (parseError !== undefined) throw problem(parseError, 'yaml', { detail: parseError })
  if (!hadFrontmatter) {
    throw /^\uFEFF?---[ \t]*\r?\n/.test(content)
      ? problem('Missing closing YAML frontmatter delimiter in agent config file.', 'notClosed')
      : problem('Missing YAML frontmatter block in agent config file.', 'noFrontmatter')
  }
  const { providerId, modelId, reasoningEffort, models: list, permisos, ...config } = readFrontmatter(data)
  const older = { ...(providerId && { providerId }), ...(modelId && { modelId }) }
  const hasOlder = Object.keys(older).length > 0
  if (list && hasOlder) {
    const message = 'Agent config sets both `models` and `providerId`/`modelId`; keep only `models`.'
    throw problem(message, 'twoModels')
  }
  const models = list ?? (hasOlder ? [older] : [])
  const systemPrompt = body.trim()
  if (systemPrompt === '') throw problem('Missing system prompt body in agent config file.', 'noPrompt')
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
    throw problem(`"${field}" is missing.`, 'missing', { field })
  }
  throw problem(`"${field}": ${message}`, 'field', { field, detail: message })
}

/** Writes what a person has said of an agent into its file. All else that stands in the file's head stays. */
export function writeProfile(previous: string, draft: ProfileDraft): string {
  const head = {
    name: draft.name.trim(),
    description: draft.description.trim(),
    models: draft.models.length > 0 ? draft.models : undefined,
    reasoningEffort: draft.models.length === 0 ? draft.reasoningEffort : undefined,
    tools: draft.tools,
    skills: draft.skills,
    maxIterations: draft.maxIterations,
    // How a single model was written before there were lists.
    providerId: undefined,
    modelId: undefined,
  }
  return changeMarkdownFrontmatter(previous, head, `\n${draft.systemPrompt.trim()}\n`)
}

function problem(message: string, reason: string, params?: Record<string, unknown>): Error {
  return localizedError(message, `profileProblem.${reason}`, params)
}
