import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { findInLibrary, LIBRARY } from './library.ts'

/** The registry's certificate, which a program has to trust to reach it, for example by NODE_EXTRA_CA_CERTS. */
export const CERTIFICATE_PATH = join(import.meta.dirname, 'certificate.pem')

/** The key of the certificate, which only this pretend registry uses. */
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg8YUhOX2/0qocqXsM6N2nvOFS3jDXajtk7oD9Yjat0dyhRANCAARqc3VYkLu9ltS8rrFIYCBv5aJW/xPTsE7hyQtXglMINRONQPc1bdOvswoB/DkELgVOw6RbBCP1GyfmvhWf5Sew
-----END PRIVATE KEY-----
`

/** Starts a registry of models and the hub in which one searches them, on this machine. */
export async function startModelRegistry({ port = 0 }: { port?: number } = {}) {
  const requests: string[] = []
  const server = createServer({ key: KEY, cert: readFileSync(CERTIFICATE_PATH) }, ({ url = '/' }, response) => {
    requests.push(url)
    const { pathname, searchParams } = new URL(url, 'https://localhost')
    const answer = registry.isBroken ? undefined : respond(pathname, searchParams)
    const status = registry.isBroken ? 503 : answer ? 200 : 404
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(answer ?? { errors: [] }))
  })
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`

  const registry = {
    /** The host as sources of models name it. */
    host,
    /** Where the hub lists its models. */
    hubUrl: `https://${host}/api/models`,
    /** The addresses that were asked for, without the host. */
    requests,
    /** The registry answers every request with a failure. */
    isBroken: false,
    async close() {
      const closed = once(server, 'close')
      server.close()
      server.closeAllConnections()
      await closed
    },
  }
  return registry
}

function respond(path: string, query: URLSearchParams): unknown {
  const manifest = /^\/v2\/(?:library\/)?(.+)\/manifests\/(.+)$/.exec(path)
  if (manifest) {
    const [, repository, tag] = manifest
    const model = findInLibrary(`${repository}:${tag}`) ?? findInLibrary(`hf.co/${repository}:${tag}`)
    return model && { schemaVersion: 2, layers: [{ size: model.sizeBytes - 1_000 }, { size: 1_000 }] }
  }
  const repositories = LIBRARY.flatMap(({ name }) => /^hf\.co\/(.+)$/.exec(name)?.[1] ?? [])
  if (path === '/api/models') {
    const words = (query.get('search') ?? '').toLowerCase().split(/\s+/)
    const found = repositories.filter((id) => words.some((word) => id.toLowerCase().includes(word)))
    return found.map((id, index) => ({ id, downloads: 120_000 / (index + 1) }))
  }
  const id = path.replace('/api/models/', '')
  const files = ['Q4_K_M', 'Q8_0', 'BF16'].map((label) => ({ rfilename: `model-${label}.gguf` }))
  return repositories.includes(id) ? { id, siblings: files } : undefined
}
