import { readFile, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { HumanTurn } from '@loomdesk/engine-agents'
import {
  buildInitialUserContent,
  formatAttachmentContext,
  formatModePrompt,
  type MessageMetadata,
  normalizeUserInput,
  type ProviderMessage,
  raceWithAbort,
} from '@loomdesk/engine-shared'
import { enrichPromptWithMentions } from '../search/index.ts'
import { emitMentionTelemetry } from '../telemetry/index.ts'
import { resolveContextMode } from '../tools/index.ts'
import type { SessionConfig, TurnInput } from './types.ts'

/** About a quarter of a million tokens. What is larger is better searched than read whole. */
const USER_FILE_BYTE_LIMIT = 1024 * 1024

/** What the agent is sent for a person's message: marked with its mode, and with the files that it mentions. */
export async function prepareTurnInput(
  config: SessionConfig,
  input: TurnInput,
  signal: AbortSignal,
  notes = '',
): Promise<HumanTurn> {
  const workspacePath = resolveWorkspacePath(config)
  const text = expandPrompt(config, input)
  const prompt = requirePrompt(notes + text) + formatAttachmentContext(input.attachments)
  const mentioned = await raceWithAbort(enrichPromptWithMentions(input.prompt, workspacePath), signal).catch(
    (error: unknown) => {
      if (!signal.aborted) throw error
      // Listing a large folder takes seconds. A stop ends the wait, and what the person wrote is kept.
      return { mentions: [], matchedFiles: [], ignoredMentions: [] }
    },
  )
  emitMentionTelemetry(config.telemetry, mentioned)
  const mentionedFiles = mentioned.matchedFiles.map((path) => resolve(workspacePath, path))
  return {
    userMessage: formatForMode(prompt, config, input),
    typedText: input.prompt,
    userImages: input.userImages,
    userFiles: [...new Set([...resolveUserFiles(config, input), ...mentionedFiles])],
    metadata: describeMessage(input, text),
    toolContextMetadata: input.label === undefined ? config.describeTurn?.(input.prompt) : undefined,
  }
}

/** The message that reaches an agent at work. */
export async function buildSteeringMessage(
  config: SessionConfig,
  input: TurnInput,
  notes = '',
): Promise<ProviderMessage> {
  const { userImages, attachments } = input
  const text = expandPrompt(config, input)
  const prompt = formatForMode(notes + text + formatAttachmentContext(attachments), config, input)
  const content = await buildInitialUserContent(
    prompt,
    userImages,
    resolveUserFiles(config, input),
    loadUserFileContent,
  )
  return { role: 'user', content, metadata: describeMessage(input, text) }
}

/** Only people type commands. */
function expandPrompt(config: SessionConfig, { prompt, label }: TurnInput): string {
  return label === undefined ? (config.expandPrompt?.(prompt) ?? prompt) : prompt
}

function describeMessage(input: TurnInput, text: string): MessageMetadata | undefined {
  const { clientMessageId, label, labelValues, prompt } = input
  if (label !== undefined) return { kind: 'application', label, ...(labelValues && { labelValues }) }
  const isExpanded = text !== prompt
  if (clientMessageId === undefined && !isExpanded) return undefined
  return { ...(clientMessageId !== undefined && { clientMessageId }), ...(isExpanded && { typedText: prompt }) }
}

/** Refuses a message without text, also one with images. */
export function requirePrompt(prompt: string): string {
  const text = normalizeUserInput(prompt)
  if (text === '') throw new Error('prompt cannot be empty')
  return text
}

export function resolveWorkspacePath({ workspaceRoot, cwd }: SessionConfig): string {
  return resolve(workspaceRoot?.trim() || cwd)
}

/** Reads a file that a person attached. The model is told the message of what this throws. */
export async function loadUserFileContent(path: string): Promise<string> {
  const file = await stat(path)
  if (!file.isFile()) throw new Error('Path is not a file')
  if (file.size > USER_FILE_BYTE_LIMIT) throw new Error('File is too large to read into context.')
  const text = await readFile(path, 'utf8')
  if (text.includes('\0')) throw new Error('Cannot read binary file into context.')
  return text
}

function formatForMode(prompt: string, config: SessionConfig, input: TurnInput): string {
  return formatModePrompt(prompt, resolveContextMode(input.mode ?? config.readMode?.() ?? config.mode))
}

function resolveUserFiles({ cwd }: SessionConfig, { userFiles = [] }: TurnInput): string[] {
  return userFiles.map((path) => resolve(cwd, path))
}
