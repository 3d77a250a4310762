// A program of its own: the thread that lists files where ripgrep cannot.
import { parentPort } from 'node:worker_threads'
import { walkFolder } from './listFiles.ts'

export interface IndexRequest {
  type: 'index'
  requestId: number
  cwd: string
}

export interface IndexResponse {
  type: 'indexResult'
  requestId: number
  files?: string[]
  error?: string
}

parentPort?.on('message', async ({ type, requestId, cwd }: IndexRequest) => {
  if (type !== 'index') return
  const response = await listFiles(cwd)
  // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
  parentPort?.postMessage({ type: 'indexResult', requestId, ...response } satisfies IndexResponse)
})

async function listFiles(cwd: string): Promise<Pick<IndexResponse, 'files' | 'error'>> {
  try {
    return { files: await walkFolder(cwd) }
  } catch (error) {
    return { error: error instanceof Error ? error.message : 'Failed to build file index' }
  }
}
