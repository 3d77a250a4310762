import type { ChecksumAnswer } from './checksum.worker.ts'

/** The SHA-256 of a file. The page would stand still while it reads a large one, so another thread does it. */
export async function readChecksum(file: File): Promise<string> {
  const worker = new Worker(new URL('./checksum.worker.ts', import.meta.url), { type: 'module' })
  const { promise, resolve, reject } = Promise.withResolvers<ChecksumAnswer>()
  worker.addEventListener('message', ({ data }: MessageEvent<ChecksumAnswer>) => resolve(data))
  worker.addEventListener('error', ({ message }) => reject(new Error(message || 'The file could not be read.')))
  worker.postMessage(file, [])
  const answer = await promise.finally(() => worker.terminate())
  if ('error' in answer) throw new DOMException(answer.error, answer.name)
  return answer.checksum
}
