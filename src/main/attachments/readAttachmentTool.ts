/*
 * Builds the one tool that turns an id into content for an agent. It looks up the path and MIME
 * type in one of two stores, chosen by the prefix of the id, and lets the type decide the answer:
 * an image block, a slice or search of a text, or just the path and type. Nothing is caught here,
 * so a failed lookup or a picture that the model cannot take ends the call with an error.
 */
import { readFile } from 'node:fs/promises'
import {
  type AttachmentStore,
  isText,
  readTextSlice,
  searchText,
  type ToolArtifactStore,
} from '@loomdesk/engine-core/artifacts'
import {
  type AgentTool,
  createTool,
  type ImageBlock,
  isPicture,
  type TextBlock,
  type ToolContextMetadata,
} from '@loomdesk/engine-shared'
import { z } from 'zod'

/**
 * Unknown keys are refused. The offset has no lower bound because negative ones count from the
 * end, and its default means that `execute` always gets a number.
 */
const inputSchema = z.strictObject({
  id: z.string().min(1).describe('The attachmentId, or the id of the tool artifact.'),
  offset: z
    .number()
    .int()
    .default(0)
    .describe('Where in a text to begin: the `nextOffset` of the last answer or the `offset` of a match.'),
  search: z.string().min(1).optional().describe('Answer only the lines with these words, in any letter case.'),
})

interface Needs {
  artifactStore: ToolArtifactStore
  store: AttachmentStore
}

/** The tool with which an agent reads what its conversation only names. */
export function createReadAttachmentTool({ artifactStore, store }: Needs): AgentTool {
  // The prefix alone picks the store, so any id that does not begin with `att_` is looked up as an
  // artifact. Both lookups are given the session as well as the id.
  const locate = async (sessionId: string, id: string) => {
    if (!id.startsWith('att_')) {
      const { preview, path } = await artifactStore.locate(sessionId, id)
      return { path, mimeType: preview.mimeType }
    }
    const { ref, path } = await store.locate(sessionId, id)
    return { path, mimeType: ref.mimeType }
  }
  return createTool({
    name: 'read_attachment',
    description:
      'Read what is kept for this conversation, by its id: files that the user has attached (att_...), and the whole of outputs that were truncated (art_...). Text comes in slices, each with the offset to go on at; a negative offset counts from the end. To find something in a long text, search for words first. Pictures come as pictures. Of any other file you get the path, for commands that can read it.',
    inputSchema,
    declaration: { owner: 'application', effects: ['read'], targets: () => [], repeatable: true, parallel: true },
    async execute({ id, offset, search }, { sessionId, signal, metadata }) {
      const { path, mimeType } = await locate(sessionId, id)
      // Only in a list of its own does a picture stay one in the conversation.
      if (isPicture({ mimeType })) return readPicture(path, mimeType, metadata)
      // A search takes precedence, and the offset is then ignored. The agent goes on from a match
      // by calling again with its offset and no search.
      const read = async () => {
        if (!isText(mimeType)) return { path, mimeType }
        return search === undefined ? readTextSlice(path, offset) : searchText(path, search, signal)
      }
      // `query` repeats the words searched for, or else the id.
      return { query: search ?? id, result: await read(), success: true }
    },
  })
}

async function readPicture(
  path: string,
  mediaType: string,
  metadata?: ToolContextMetadata,
): Promise<[TextBlock, ImageBlock]> {
  // Missing metadata counts as no support. The check comes before the file is read, so nothing is
  // loaded in vain.
  if (metadata?.modelSupportsImages !== true) throw new Error('Current model does not support image input')
  return [
    { type: 'text', text: 'Successfully read image' },
    { type: 'image', data: await readFile(path, 'base64'), mediaType },
  ]
}
