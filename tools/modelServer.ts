/*
 * Starts three pretend servers on neighbouring ports and prints how to connect the application to
 * them. The model server has to come first, because the Ollama server is given its origin for the
 * chats. The registry takes the third port, and the printed text draws on the addresses of all
 * three. They run until a signal closes them together.
 */
import { demoScripts, startModelServer } from '../test/support/modelServer/index.ts'
import { CERTIFICATE_PATH, LIBRARY, startModelRegistry, startOllamaServer } from '../test/support/ollama/index.ts'

// A model provider for trying the application without a key. The same port every time keeps the stored address valid.
const port = Number(process.argv[2] ?? 4141)
/**
 * Ends the process, so the code after each start can count on a running server. By default the
 * servers take 4141, 4142 and 4143, and the hint names 4144, the first port past them.
 */
const suggestPorts = (error: Error): never => {
  console.error(
    `${error.message}\nThree ports in a row have to be free, for example: npm run model-server -- ${port + 3}`,
  )
  process.exit(1)
}
const server = await startModelServer({ port, pace: 20 }).catch(suggestPorts)
server.play(demoScripts)

const elsewhere = { name: 'pretend-cloud:latest', sizeBytes: 384, remoteHost: 'https://ollama.com:443' }
const ollama = await startOllamaServer({
  port: port + 1,
  chatsAt: server.origin,
  models: [...LIBRARY.filter(({ name }) => /^(?:llama|gemma)/.test(name)), elsewhere],
  contextWindow: Number(process.env.OLLAMA_CONTEXT_LENGTH ?? 4_096),
  downloadMs: 60_000,
  loadMs: 5_000,
}).catch(suggestPorts)
const registry = await startModelRegistry({ port: port + 2 }).catch(suggestPorts)

console.log(`A pretend model listens. Add it as an OpenAI-compatible server:

  Address  ${server.url}
  Key      anything
  Model    pretend-large

As an Anthropic endpoint it has the address ${server.origin}
Send the message "help" to see what it can do. Ctrl+C ends it.

An Ollama server that gives models 4,096 tokens, or OLLAMA_CONTEXT_LENGTH, has the address ${ollama.url}
To look for its models here, start the application with NODE_EXTRA_CA_CERTS=${CERTIFICATE_PATH}
and with these settings in its config.json:

  "ollama.registryHost": "${registry.host}",
  "ollama.hubUrl": "${registry.hubUrl}"`)

const close = () => Promise.all([server.close(), ollama.stop(), registry.close()])
process.once('SIGINT', close)
process.once('SIGTERM', close)
