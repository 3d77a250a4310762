import { formatError } from '../errors/index.ts'
import type { ContentBlock, FileBlock, ImageBlock } from './providerMessage.ts'

/** Reads the text of a file that a user attached. */
export type UserFileContentLoader = (path: string) => Promise<string>

/**
 * Builds the content of a user's message from its text, its images (data URLs or bare base64) and the paths of its
 * files. A file that cannot be read tells the model so and fails nothing.
 */
export async function buildInitialUserContent(
  text: string,
  images: readonly string[] = [],
  files: readonly string[] = [],
  loader?: UserFileContentLoader,
): Promise<string | ContentBlock[]> {
  const imageBlocks = images.map(parseDataUrlImage).filter((block) => block !== undefined)
  const fileBlocks = await buildUserFileContentBlock(files, loader)
  if (imageBlocks.length === 0 && fileBlocks.length === 0) return text
  return [{ type: 'text', text }, ...imageBlocks, ...fileBlocks]
}

/** Text that is no data URL counts as the base64 of a PNG. */
export function parseDataUrlImage(image: string): ImageBlock | undefined {
  const source = image.trim()
  if (source === '') return undefined

  // The payload may hold megabytes, so no pattern runs over it.
  const comma = source.indexOf(',')
  const mediaType = /^data:([^;,]+);base64$/.exec(source.slice(0, Math.max(comma, 0)))?.[1]
  const payload = source.slice(comma + 1)
  if (mediaType && payload !== '' && !payload.includes('\n') && !payload.includes('\r')) {
    return { type: 'image', mediaType, data: payload }
  }
  return { type: 'image', mediaType: 'image/png', data: source }
}

function buildUserFileContentBlock(
  files: readonly string[],
  loader: UserFileContentLoader = refuseFile,
): Promise<FileBlock[]> {
  return Promise.all(
    files.map(async (path) => ({
      type: 'file',
      path: path.replaceAll('\\', '/'),
      content: await loadContent(path, loader),
    })),
  )
}

async function loadContent(path: string, loader: UserFileContentLoader): Promise<string> {
  try {
    return await loader(path)
  } catch (error) {
    return `Error fetching content: ${formatError(error)}`
  }
}

async function refuseFile(): Promise<string> {
  throw new Error(
    'File loading is not configured in this runtime. Provide userFileContentLoader to enable userFiles support.',
  )
}
