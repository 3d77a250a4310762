// A program of its own: the thread that cleans a conversation for its export. A long one takes it a second.
import { parentPort } from 'node:worker_threads'
import { formatError } from '@loomdesk/engine-shared'
import { buildExport, type ExportSource } from './buildExport.ts'

parentPort?.on('message', (source: ExportSource) => {
  buildExport(source).then(
    // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
    (result) => parentPort?.postMessage({ result }),
    // eslint-disable-next-line unicorn/require-post-message-target-origin -- threads have no origin
    (error: unknown) => parentPort?.postMessage({ error: formatError(error) }),
  )
})
