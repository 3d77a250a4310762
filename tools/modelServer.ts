import { demoScripts, startModelServer } from '../test/support/modelServer/index.ts'

// A model provider for trying the application without a key. The same port every time keeps the stored address valid.
const port = Number(process.argv[2] ?? 4141)
const server = await startModelServer({ port, pace: 20 }).catch((error: Error) => {
  console.error(`${error.message}\nAnother port can be given: npm run model-server -- ${port + 1}`)
  process.exit(1)
})
server.play(demoScripts)

console.log(`A pretend model listens. Add it as an OpenAI-compatible server:

  Address  ${server.url}
  Key      anything
  Model    pretend-large

As an Anthropic endpoint it has the address ${server.origin}
Send the message "help" to see what it can do. Ctrl+C ends it.`)

process.once('SIGINT', () => server.close())
process.once('SIGTERM', () => server.close())
