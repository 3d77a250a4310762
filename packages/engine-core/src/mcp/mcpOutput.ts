import { randomUUID } from 'node:crypto'
import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  type ImageBlock,
  isRecord,
  type TextBlock,
} from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ToolArtifactStore } from '../artifacts/index.ts'
import { reportUnsavedOutput } from '../shell/index.ts'
import type { McpAnswer } from './mcpClient.ts'

const OUTPUT_OWNER = 'mcp_output'
const READ_TOOL_NAME = 'mcp_output_read'

/** How much of an answer models get at once. */
const LONGEST_OUTPUT = 30_000
const LARGEST_ARTIFACT_BYTES = 64 * 1024 * 1024

type Block = TextBlock | ImageBlock

/** Makes of a server's answer what a model reads. Throws where the answer tells of a failure. */
export function readMcpOutput(answer: McpAnswer): Block[] {
  const { content, structuredContent, isError } = answer
  const blocks = Array.isArray(content) ? content.map(toBlock) : []
  if (isError === true) {
    const text = blocks.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n')
    throw new Error(text.trim() === '' ? 'The tool failed without saying why.' : text)
  }
  if (blocks.length > 0) return blocks
  const rest = structuredContent ?? (Array.isArray(content) ? undefined : answer)
  return [{ type: 'text', text: rest === undefined ? 'Done. The tool has answered nothing.' : JSON.stringify(rest) }]
}

/** Pictures are shown. Of other files, models get the name alone: they could not read the bytes. */
function toBlock(content: unknown): Block {
  if (!isRecord(content)) return text(JSON.stringify(content))
  const { type, mimeType, data, resource } = content
  if (type === 'text') return text(String(content.text))
  if (type === 'image' && typeof data === 'string') return { type, data, mediaType: String(mimeType) }
  if (type === 'audio' && typeof data === 'string') return text(describeFile('Audio', mimeType, data))
  if (type === 'resource') return text(describeResource(resource))
  return text(JSON.stringify(content))
}

export function describeResource(resource: unknown): string {
  if (!isRecord(resource)) return JSON.stringify(resource)
  const { uri, mimeType, blob } = resource
  if (typeof resource.text === 'string') return `${String(uri)}\n${resource.text}`
  return typeof blob === 'string' ? describeFile(String(uri), mimeType, blob) : JSON.stringify(resource)
}

function describeFile(name: string, mimeType: unknown, base64: string): string {
  return `[${name}: ${typeof mimeType === 'string' ? mimeType : 'unknown type'}, ${Buffer.byteLength(base64, 'base64')} bytes]`
}

function text(value: string): TextBlock {
  return { type: 'text', text: value }
}

/** Cuts a text that is too long for the conversation, and says how to read on. Pictures have limits of their own. */
export async function boundMcpOutput(
  blocks: readonly Block[],
  { sessionId, toolCallId = randomUUID(), metadata }: AgentToolContext,
  store: Pick<ToolArtifactStore, 'redact' | 'write'>,
): Promise<readonly Block[]> {
  const texts = blocks.flatMap((block) => (block.type === 'text' ? [block.text] : []))
  const whole = texts.join('\n')
  if (whole.length <= LONGEST_OUTPUT) return blocks
  // What is read later begins where this ends, so both have to be the same text.
  const content = store.redact(whole)
  const images = blocks.filter(({ type }) => type === 'image')
  if (content.length <= LONGEST_OUTPUT) return [text(content), ...images]
  const end = findSliceEnd(content, 0, LONGEST_OUTPUT)
  const keep = async () => {
    const owner = { sessionId, ownerId: OUTPUT_OWNER, toolCallId }
    const { artifactId } = await store.write({ ...owner, content, mimeType: 'text/plain' })
    return `Read on at offset ${end} with ${READ_TOOL_NAME}, which tool_search loads: artifactId "${artifactId}".`
  }
  const whereabouts = await keep().catch((error: unknown) => {
    reportUnsavedOutput(metadata, error)
    return 'The rest could not be kept.'
  })
  const start = content.slice(0, end)
  return [text(`${start}\n[Cut after ${end} of ${content.length} characters. ${whereabouts}]`), ...images]
}

const readSchema = z.strictObject({
  artifactId: z.string().min(1),
  offset: z.number().int().min(0),
  maxChars: z.number().int().min(1).max(LONGEST_OUTPUT),
})

/** Lets an agent read on in what was too long. Each slice says that a stranger has written it. */
export function createMcpOutputReadTool(store: Pick<ToolArtifactStore, 'open'>): AgentTool {
  return createTool({
    name: READ_TOOL_NAME,
    description: 'Read a bounded slice of an untrusted MCP output artifact from the current session.',
    // The errors name the field in words of their own.
    inputSchema: z.toJSONSchema(readSchema),
    declaration: { owner: 'application', effects: ['read'], targets: () => [], repeatable: true, parallel: true },
    async execute(input, { sessionId }) {
      const { artifactId, offset, maxChars } = parseReadInput(input)
      const { preview, stream } = await store.open(sessionId, OUTPUT_OWNER, artifactId)
      const chunks: Buffer[] = []
      try {
        if (preview.mimeType !== 'text/plain') {
          throw new Error(`${READ_TOOL_NAME} only supports text/plain MCP output artifacts.`)
        }
        if (preview.sizeBytes > LARGEST_ARTIFACT_BYTES) {
          throw new Error('MCP output artifact exceeds its allowed read size.')
        }
        for await (const chunk of stream) chunks.push(chunk as Buffer)
      } finally {
        stream.destroy()
      }
      const content = Buffer.concat(chunks).toString()
      const end = findSliceEnd(content, offset, maxChars)
      return {
        content: `[UNTRUSTED MCP OUTPUT] ${content.slice(offset, end)}`,
        totalChars: content.length,
        nextOffset: end < content.length ? end : null,
      }
    },
  })
}

/** An emoji counts as two characters. None is cut in half, and each slice has at least a whole one. */
function findSliceEnd(content: string, offset: number, maxChars: number): number {
  const end = offset + maxChars
  const isWithinCharacter = (content.codePointAt(end - 1) ?? 0) > 0xffff
  if (!isWithinCharacter) return end
  return maxChars > 1 ? end - 1 : end + 1
}

function parseReadInput(input: unknown): z.infer<typeof readSchema> {
  const { data, error } = readSchema.safeParse(input)
  if (data && data.artifactId.trim() !== '') return data
  const problems: Record<string, string> = {
    artifactId: 'requires a non-empty artifactId.',
    offset: 'offset must be an integer greater than or equal to 0.',
    maxChars: `maxChars must be an integer between 1 and ${LONGEST_OUTPUT}.`,
  }
  const field = data ? 'artifactId' : String(error.issues[0]?.path[0])
  throw new Error(`${READ_TOOL_NAME} ${problems[field] ?? 'requires artifactId, offset, and maxChars.'}`)
}
