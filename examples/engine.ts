// Lets an agent write two files, shows what has changed, and takes the last turn back. `npm run example` runs it with a
// pretend model in a new folder. It works as well with a model of yours and any git repository, under Node.js 24:
//
//   MODEL_URL=http://localhost:11434/v1 MODEL=qwen3 node examples/engine.ts FOLDER
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { TarvoCore } from '@loomdesk/engine-core'

const { MODEL_URL: baseUrl, MODEL: modelId = '', MODEL_KEY: apiKey = 'none' } = process.env
const cwd = resolve(process.argv[2] ?? '.')

const core = await TarvoCore.create({
  dataDir: join(homedir(), '.engine-example'),
  capabilities: {
    // A program with a person in front of it would ask them.
    requestToolApproval: async ({ toolName }) => ({ approved: toolName === 'editor' }),
  },
})
try {
  const { sessionId, result } = await core.start({
    config: {
      providerId: 'openai-compatible',
      baseUrl,
      apiKey,
      modelId,
      knownModels: { [modelId]: { id: modelId, pricing: { input: 1, output: 5 } } },
      cwd,
      checkpoint: { enabled: true },
    },
    // What the person and the project have written for agents, and the person's MCP servers.
    localRuntime: { configExtensions: ['rules', 'skills', 'mcp'] },
    interactive: true,
    prompt: 'Write a greeting into hello.txt.',
  })
  console.log(result?.text)
  const next = await core.send({ sessionId, prompt: 'Write a farewell into bye.txt.' })
  console.log(next?.text)

  const showChanges = async () => {
    const differences = await core.compareCheckpoint({ sessionId, checkpointRunCount: 0 })
    for (const { change, relativePath, rightContent } of differences) console.log(change, relativePath, rightContent)
  }
  await showChanges()
  console.log('One turn back:')
  await core.restore({ sessionId, checkpointRunCount: 1 })
  await showChanges()

  for (const { metadata } of await core.listSessionHistory()) console.log(`${metadata?.title} $${metadata?.totalCost}`)
} finally {
  await core.dispose()
}
