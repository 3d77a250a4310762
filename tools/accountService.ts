import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { openAccountService, serveAccounts } from '@loomdesk/account-service'
import { formatError } from '@loomdesk/engine-shared'
import { LastGoodCopy } from '@loomdesk/engine-shared/db'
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

const file = join(folder, 'account.db')
const log = {
  info: (_context: object, message: string) => console.log(message),
  error: (context: object, message: string) => console.error(message, context),
}

mkdirSync(folder, { recursive: true, mode: 0o700 })
const copy = new LastGoodCopy(file, log)
const service = openAccountService({ file, publicUrl, outbox, log })
const server = await serveAccounts(service, { port }).catch((error: unknown) => {
  console.error(`${formatError(error)}\nAnother port can be given: npm run account-service -- --port ${port + 1}`)
  process.exit(1)
})

void copy.start()
console.log(`The account service listens on ${publicUrl}

  Setting  "auth.baseUrl": "${publicUrl}" in the application's config.json
  Mails    ${outbox}
  Copy     ${file}.backup, made every five minutes, which takes the place of a damaged database

Ctrl+C ends it.`)

const stop = async () => {
  await server.close()
  service.close()
  await copy.close()
}
process.once('SIGINT', stop)
process.once('SIGTERM', stop)
