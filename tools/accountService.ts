import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { openAccountService, serveAccounts } from '@loomdesk/account-service'
import { formatError } from '@loomdesk/engine-shared'
import { projectRoot } from './process.ts'

// An account service of its own, for a team or for trying the sign-in. It listens on this machine only; a web server in
// front of it brings encryption, and its address is then given as --url.
const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '4242' },
    data: { type: 'string', default: join(projectRoot, '.cache', 'account-service') },
    url: { type: 'string' },
  },
})
const port = Number(values.port)
const folder = resolve(values.data)
const publicUrl = (values.url ?? `http://localhost:${port}`).replace(/\/+$/, '')
const outbox = join(folder, 'outbox')

mkdirSync(folder, { recursive: true, mode: 0o700 })
const service = openAccountService({
  file: join(folder, 'account.db'),
  publicUrl,
  outbox,
  log: {
    info: (_context, message) => console.log(message),
    error: (context, message) => console.error(message, context),
  },
})
const server = await serveAccounts(service, { port }).catch((error: unknown) => {
  console.error(`${formatError(error)}\nAnother port can be given: npm run account-service -- --port ${port + 1}`)
  process.exit(1)
})

console.log(`The account service listens on ${publicUrl}

  Setting  "auth.baseUrl": "${publicUrl}" in the application's config.json
  Mails    ${outbox}

Ctrl+C ends it.`)

const stop = async () => {
  await server.close()
  service.close()
}
process.once('SIGINT', stop)
process.once('SIGTERM', stop)
