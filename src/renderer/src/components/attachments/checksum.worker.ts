import { formatError } from '@loomdesk/engine-shared/browser'
import { digest } from './digest.ts'

/** Of a failure the name as well, by which others know it. */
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
