import { readFile } from 'node:fs/promises'
import { isText, readTextSlice, searchText, type ToolArtifactStore } from '@loomdesk/engine-core'
import {
  type AgentTool,
  createTool,
  type ImageBlock,
  type TextBlock,
  type ToolContextMetadata,
} from '@loomdesk/engine-shared'
import { z } from 'zod'

const inputSchema = z.strictObject({
  id: z.string().min(1).describe('As the notice or the list names it.'),
  offset: z
    .number()
    .int()
    .default(0)
    .describe('Where in a text to begin: the `nextOffset` of the last answer or the `offset` of a match.'),
  search: z.string().min(1).optional().describe('Answer only the lines with these words, in any letter case.'),
})

/** With it, an agent reads what its conversation only names. */
export function createReadAttachmentTool(artifacts: ToolArtifactStore): AgentTool {
  return createTool({
    name: 'read_attachment',
    description:
      'Read what is kept for this conversation, by its id: the whole of an output that was truncated (art_...). Text comes in slices, each with the offset to go on at; a negative offset counts from the end. To find something in a long text, search for words first.',
    inputSchema,
    declaration: { owner: 'application', effects: ['read'], targets: () => [], repeatable: true, parallel: true },
    async execute(input, { sessionId, signal, metadata }) {
      const { id, offset, search } = inputSchema.parse(input)
      const { preview, path } = await artifacts.locate(sessionId, id)
      const read = async () => {
        if (preview.mimeType.startsWith('image/') && !isText(preview.mimeType))
          return readPicture(path, preview.mimeType, metadata)
        if (!isText(preview.mimeType)) throw new Error(`${id} is neither text nor a picture: ${preview.mimeType}.`)
        return search === undefined ? readTextSlice(path, offset) : searchText(path, search, signal)
      }
      return { query: search ?? id, result: await read(), success: true }
    },
  })
}

async function readPicture(
  path: string,
  mediaType: string,
  metadata?: ToolContextMetadata,
): Promise<[TextBlock, ImageBlock]> {
  if (metadata?.modelSupportsImages !== true) throw new Error('Current model does not support image input')
  return [
    { type: 'text', text: 'Successfully read image' },
    { type: 'image', data: await readFile(path, 'base64'), mediaType },
  ]
}
