/*
 * Makes a signing key and serves a folder over loopback HTTP. Files are looked up at each request,
 * so a test may add or replace them while the server runs.
 */
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/** What releases are signed with. */
export function createReleaseKey(): string {
  return generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
}

/** Serves a folder of releases until the test ends, and answers its address. */
export async function serveReleases(folder: string): Promise<string> {
  const server = createServer(({ url }, response) => {
    const path = join(folder, url!)
    if (existsSync(path)) response.end(readFileSync(path))
    else response.writeHead(404).end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(server, 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
