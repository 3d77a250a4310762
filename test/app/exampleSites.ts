/*
 * Runs an HTTPS server on this machine and leads the application's browser to it for names that
 * end in ".example", by way of a small script that starts the real browser. Call it within a test,
 * which closes the server at its end, and before the application starts, which learns of the
 * script from its environment.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { createServer, type Server } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { findBrowser } from '../../packages/desktop-shell/src/browser.ts'

const pem = (kind: string, base64: string) => `-----BEGIN ${kind}-----\n${base64}\n-----END ${kind}-----\n`
/** Nothing but this test ever uses it. */
const certificate = {
  key: pem(
    'PRIVATE KEY',
    'MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg1viCllK/ne0g/QyhJ748oSum8vGyyp/WQbDoQn8/2eqhRANCAASL5BiMZazJqY/duk2FvE2hL+ADZ0M9VymspOAmrfL+yqYxxYsa1HdDRGjK4cUvh/Ke09zp7711ihTwL63Trkvi',
  ),
  cert: pem(
    'CERTIFICATE',
    'MIIBfDCCASGgAwIBAgIUbg7PgZSYY4b8n//wt92UY8TPG30wCgYIKoZIzj0EAwIwEjEQMA4GA1UEAwwHZXhhbXBsZTAgFw0yNzAxMDIxNTUwMjZaGA8yMTI2MTIwOTE1NTAyNlowEjEQMA4GA1UEAwwHZXhhbXBsZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABIvkGIxlrMmpj926TYW8TaEv4ANnQz1XKayk4Cat8v7KpjHFixrUd0NEaMrhxS+H8p7T3OnvvXWKFPAvrdOuS+KjUzBRMB0GA1UdDgQWBBTflmv5qBXPf5BUsVNnSgWdwLo7ZzAfBgNVHSMEGDAWgBTflmv5qBXPf5BUsVNnSgWdwLo7ZzAPBgNVHRMBAf8EBTADAQH/MAoGCCqGSM49BAMCA0kAMEYCIQDA4xKVX3kU6thL6sWoECptIj8kyzqO1vFHhHGA4hFBPwIhAMwwalbZ0V+2ivi0c8VMmZQRbQ73qcqzxNN4qAos7vho',
  ),
}

/** Answers the requests that a browser of the application makes to any "https://….example", while the test runs. */
export async function serveExampleSites(folder: string, answer: RequestListener): Promise<Server> {
  const server = createServer(certificate, answer)
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    // A browser keeps connections open, and `close` alone would wait for them.
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  const browser = join(folder, 'browser.sh')
  const rules = `--ignore-certificate-errors '--host-resolver-rules=MAP *.example 127.0.0.1:${port}'`
  writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' ${rules} "$@"\n`)
  chmodSync(browser, 0o755)
  vi.stubEnv('LOOMDESK_BROWSER', browser)
  onTestFinished(() => void vi.unstubAllEnvs())
  return server
}
