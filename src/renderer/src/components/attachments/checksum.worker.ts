import { formatError } from '@loomdesk/engine-shared/browser'
import { digest } from './digest.ts'

export type ChecksumAnswer = { checksum: string } | { error: string }

addEventListener('message', async ({ data: file }: MessageEvent<File>) => {
  const answer: ChecksumAnswer = await file
    .arrayBuffer()
    .then(digest)
    .then(
      (checksum) => ({ checksum }),
      (error: unknown) => ({ error: formatError(error) }),
    )
  postMessage(answer)
})
