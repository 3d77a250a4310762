/*
 * Times how long the upload service needs to get a file of 1 GB to a server, against sha256sum and
 * curl run separately, and records how long the event loop is held up meanwhile. The server is a
 * child process that discards what it receives, so its work does not burden this loop. Its port
 * must be known and the file complete before the first round. The child and the folder go even
 * when a round fails.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createWriteStream, rmSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createOllamaUploadService } from '../src/main/ollama/ollamaUploadService.ts'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'

const FILE_BYTES = 1024 ** 3
const PIECE_BYTES = 1024 ** 2
const ROUNDS = 3

/** A server in a process of its own that takes whatever it is sent. */
const DRAIN = `
  const server = require('http').createServer((request, response) => {
    const isAsked = request.method === 'HEAD' || request.url === '/api/show'
    request.resume().on('end', () => response.writeHead(isAsked ? 404 : 201).end())
  })
  server.listen(0, '127.0.0.1', () => console.log(server.address().port))`

export const title = 'Models from files'

/** Has a model of 1 GB hashed and sent, as other tools would do it one after the other. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  // The server answers 404 to HEAD requests and to /api/show, so no round hears that the file is
  // already there, and 201 to all else.
  const drain = spawn(process.execPath, ['-e', DRAIN], { stdio: ['ignore', 'pipe', 'inherit'] })
  try {
    // The system picks the port, and the child's first output is that number with a line break.
    const [port] = (await once(drain.stdout, 'data')) as [Buffer]
    const baseUrl = `http://127.0.0.1:${String(port).trim()}`
    const filePath = join(folder, 'model.gguf')
    await writeModel(filePath)

    const delays = monitorEventLoopDelay({ resolution: 1 })
    // The histogram gathers over all three uploads but runs only during them: execFileSync blocks
    // this process, and its whole run would count as a delay. It counts in nanoseconds.
    const { hashed, sent, uploaded } = await timeByTurns(ROUNDS, {
      hashed: () => execFileSync('sha256sum', [filePath]),
      // With -f, curl fails on an HTTP error and execFileSync throws, so a refused file cannot
      // pass for a fast one.
      sent: () => execFileSync('curl', ['-sfT', filePath, '-X', 'POST', `${baseUrl}/api/blobs/bare`]),
      uploaded: async () => {
        delays.enable()
        await upload(baseUrl, filePath)
        delays.disable()
      },
    })
    return [
      {
        name: 'a model of 1 GB until its server has it',
        value: uploaded,
        unit: 'ms',
        baseline: { name: 'sha256sum and curl -T', value: hashed + sent },
        goal: { underTimes: 1.2 },
      },
      {
        name: 'how long other work waits meanwhile, in 99 of 100 cases',
        value: delays.percentile(99) / 1e6,
        unit: 'ms',
        goal: { under: 16 },
      },
    ]
  } finally {
    drain.kill()
    rmSync(folder, { recursive: true })
  }
}

async function upload(baseUrl: string, filePath: string): Promise<void> {
  // The upload counts as finished when modelsChanged is called, not when service.upload() returns.
  // An error that is broadcast first rejects the promise, and later calls cannot settle it again.
  const end = Promise.withResolvers<void>()
  const service = createOllamaUploadService({
    resolveEndpoint: () => ({ baseUrl }),
    broadcast: ({ phase, error }) => phase === 'error' && end.reject(new Error(error)),
    modelsChanged: () => end.resolve(),
  })
  await service.upload({ providerId: 'a', model: 'bench', filePath })
  await end.promise
}

async function writeModel(path: string): Promise<void> {
  const file = createWriteStream(path)
  const piece = Buffer.alloc(PIECE_BYTES, 'GGUF and its weights. ')
  for (let written = 0; written < FILE_BYTES; written += PIECE_BYTES) {
    // A false from write() means that the stream's buffer is full. Without the wait, up to 1,024
    // pieces would queue in memory.
    if (!file.write(piece)) await once(file, 'drain')
  }
  file.end()
  // The file is complete only once it has closed, and sha256sum and curl read it from the disk.
  await once(file, 'close')
}
