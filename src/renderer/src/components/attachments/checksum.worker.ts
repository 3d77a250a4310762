import { formatError } from '@loomdesk/engine-shared/browser'
import { digest } from './digest.ts'

/** The checksum of a file, or why it failed, with the name by which the page recognizes the failure. */
export type ChecksumAnswer = { checksum: string } | { error: string; name: string }

addEventListener('message', async ({ data: file }: MessageEvent<File>) => {
  const answer: ChecksumAnswer = await file
    .arrayBuffer()
    .then(digest)
    .then(
      (checksum) => ({ checksum }),
      (error: unknown) => ({ error: formatError(error), name: error instanceof Error ? error.name : '' }),
    )
  postMessage(answer)
})
