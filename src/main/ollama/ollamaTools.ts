/*
 * Gives agents a family of tools over one Ollama service and turns its answers into short texts
 * that a model can read. A tool that works on a server first has its id or name resolved, then
 * passes the id on to the service. When that fails, the error lists the names or ids to choose
 * from, so that the agent can correct its next call. Downloads outlive the call that starts them:
 * one tool starts them, and others report or cancel them through the same service.
 */
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { type AgentTool, createTool, formatError, type ToolDeclaration } from '@loomdesk/engine-shared'
import { withoutMark } from '@loomdesk/ipc'
import type { OllamaCatalogEntry, OllamaModel } from '@loomdesk/ipc/areas/ollama'
import { z } from 'zod'
import type { OllamaService } from './ollamaService.ts'

/**
 * What the tools read of a provider. The service takes the `id`; the `name` is for people, and
 * several servers may share it.
 */
interface Server {
  id: string
  name: string
  type: string
}

/**
 * `listProviders` may answer providers of other types too, which are filtered out here.
 */
interface Needs {
  service: Pick<
    OllamaService,
    'activePulls' | 'cancelPull' | 'list' | 'load' | 'pull' | 'remove' | 'show' | 'status' | 'unload'
  >
  listProviders(): readonly Server[]
  searchCatalog(query: string): Promise<OllamaCatalogEntry[]>
}

/**
 * For calls that only read. They may run beside each other, and mode "auto" lets them pass without
 * a card.
 */
const looking: ToolDeclaration = { owner: 'application', effects: ['read'], targets: () => [], parallel: true }
/** Declares a call that changes a server. As a change of files, mode "auto" would let it pass. */
const changing: ToolDeclaration = { owner: 'application', effects: ['network'], targets: () => [] }
/** A large model takes minutes to load. */
const LOAD_TIMEOUT_MS = 30 * 60_000

const NoInput = z.object({})
/**
 * A blank name counts as none: " " becomes undefined and so means the only server, while " Attic "
 * becomes "Attic".
 */
const ServerInput = z.object({
  server: z
    .string()
    .optional()
    .transform((server) => server?.trim() || undefined)
    .describe('Its id or its name. Needed only when there is more than one.'),
})
/**
 * Trimmed before its length is checked, so a name of mere spaces is refused before a server is
 * looked for.
 */
const ModelInput = ServerInput.extend({ model: z.string().trim().min(1).describe('Its exact name, as "qwen3:8b".') })

/** The tools with which agents manage the Ollama servers of the person. */
export function createOllamaTools(needs: Needs): SessionToolFamily {
  return {
    identity: 'ollama_tools',
    category: 'integration',
    permissions: ['models.read', 'models.control'],
    tools: describeTools(needs),
  }
}

function describeTools({ service, listProviders, searchCatalog }: Needs): AgentTool[] {
  // Asks for the providers at each call, so a server that is added or renamed during a session
  // counts from the next call on.
  const listServers = () => listProviders().filter(({ type }) => type === 'ollama')
  const findServer = (server: string | undefined) => resolveServer(listServers(), server)
  return [
    createTool({
      name: 'ollama_servers',
      description:
        'List the Ollama servers registered in this app, with their id, name, address and whether they answer right now. Call this FIRST when there is more than one server, or when a tool tells you it needs a `server`. With a single server every other ollama_* tool defaults to it and you can skip this.',
      inputSchema: NoInput,
      declaration: looking,
      async execute() {
        const servers = listServers()
        // An empty list is a proper answer to this question, whereas the tools that need a server
        // throw in `resolveServer`.
        if (servers.length === 0) return 'There are no Ollama servers registered. Add one in Settings → Providers.'
        const lines = await Promise.all(
          servers.map(async ({ id, name }) => {
            // Caught for each server by itself. A rejection would make `Promise.all` reject as
            // well, and one silent server would hide the state of the others. The lines keep the
            // order of the servers, whichever answers first.
            try {
              const { baseUrl, version, modelCount, loadedCount } = await service.status(id)
              return `- ${id}: "${name}" at ${baseUrl} — Ollama ${version}, ${modelCount} model(s) installed, ${loadedCount} in memory`
            } catch (error) {
              return `- ${id}: "${name}" — NOT RESPONDING (${withoutMark(formatError(error))})`
            }
          }),
        )
        return lines.join('\n')
      },
    }),
    createTool({
      name: 'ollama_list',
      description:
        'List the models installed on an Ollama server: name, size, quantization, context length, capabilities, and whether it is currently loaded in memory. Use this before downloading anything — the model the user asked for may already be there.',
      inputSchema: ServerInput,
      declaration: looking,
      async execute({ server }) {
        const { id, name } = findServer(server)
        const models = await service.list(id)
        // Joining no lines would give an empty text, from which an agent could not tell that the
        // server has answered.
        return models.length === 0 ? `"${name}" has no models installed.` : models.map(describeModel).join('\n')
      },
    }),
    createTool({
      name: 'ollama_show',
      description:
        'Show the details of ONE installed model: family, parameter size, quantization, context length and capabilities (tools, vision, thinking). Use it to check a model can do what the task needs before switching to it.',
      inputSchema: ModelInput,
      declaration: looking,
      execute: async ({ server, model }) => JSON.stringify(await service.show(findServer(server).id, model), null, 2),
    }),
    createTool({
      name: 'ollama_search',
      description:
        'Search Hugging Face for GGUF models an Ollama server can download, returning the exact names to pass to ollama_pull. Use this when the user describes the model they want ("a small coding model") instead of naming it exactly. Searching downloads nothing.',
      inputSchema: z.object({ query: z.string() }),
      declaration: changing,
      // Changes nothing on a server, yet is declared with the effect `network`, since the query
      // goes out to Hugging Face. In mode "auto" the person is therefore asked first.
      async execute({ query }) {
        const found = await searchCatalog(query)
        if (found.length === 0) return `Nothing on Hugging Face matches "${query}".`
        // Leaves out what an entry lacks: with only a name and 120000 downloads the line is "-
        // name, 120000 downloads". Downloads are compared with undefined, so a count of 0 still
        // shows.
        return found
          .map(({ name, sizeLabel, downloads, description }) =>
            [
              `- ${name}`,
              sizeLabel ? `, ${sizeLabel}` : '',
              downloads === undefined ? '' : `, ${downloads} downloads`,
              description ? ` — ${description}` : '',
            ].join(''),
          )
          .join('\n')
      },
    }),
    createTool({
      name: 'ollama_pulls',
      description:
        'Report the downloads in flight right now, across every server, with their percentage and bytes. This is how you check on a download started by ollama_pull — that tool returns as soon as the download starts, because pulling a model takes minutes to hours.',
      inputSchema: NoInput,
      declaration: looking,
      async execute() {
        const pulls = service.activePulls()
        if (pulls.length === 0) return 'No downloads are running.'
        const servers = listServers()
        return pulls
          .map(({ providerId, model, phase, percent, completedBytes, totalBytes }) => {
            // A download may outlast the entry of its server in the list of providers. Its id then
            // stands in for the name.
            const server = servers.find(({ id }) => id === providerId)?.name ?? providerId
            // Both are "0.0 GB" until the server has told the size of a first layer.
            const amount = `${toGigabytes(completedBytes)} of ${toGigabytes(totalBytes)}`
            return `- ${model} on "${server}": ${phase}, ${percent}% (${amount})`
          })
          .join('\n')
      },
    }),
    createTool({
      name: 'ollama_pull',
      description:
        "Start downloading a model onto an Ollama server. RETURNS IMMEDIATELY, as soon as the download has started — a model is gigabytes and can take hours, so do NOT wait on this call. Check progress with ollama_pulls; the user also sees it live in the Models screen. The name must be exact (use ollama_search if you don't have it). Downloading the same model twice is not an error but does nothing new.",
      inputSchema: ModelInput,
      declaration: changing,
      maxRetries: 0,
      // Waits only for the start. A refusal to start rejects here and reaches the agent, while a
      // failure halfway comes after this answer has been given.
      async execute({ server, model }) {
        const { id, name } = findServer(server)
        await service.pull(id, model)
        return `Downloading ${model} onto "${name}". It runs in the background and survives this turn — check it with ollama_pulls.`
      },
    }),
    createTool({
      name: 'ollama_cancel_pull',
      description:
        'Stop a download that is in flight. What has already been downloaded is kept, so a later ollama_pull of the same model resumes instead of starting over.',
      inputSchema: ModelInput,
      declaration: changing,
      maxRetries: 0,
      async execute({ server, model }) {
        const { id, name } = findServer(server)
        service.cancelPull(id, model)
        return `Cancelled the download of ${model} on "${name}".`
      },
    }),
    createTool({
      name: 'ollama_load',
      description:
        'Load an installed model into memory so the first message does not pay the wait. This moves gigabytes into VRAM and can take up to a minute, and the server may evict another model to make room.',
      inputSchema: ModelInput,
      declaration: changing,
      timeoutMs: LOAD_TIMEOUT_MS,
      maxRetries: 0,
      // Unlike `ollama_pull`, this waits until the model is in memory, hence the timeout of 30
      // minutes. The signal goes along so that the service can give up when the call is stopped.
      async execute({ server, model }, { signal }) {
        const { id, name } = findServer(server)
        await service.load(id, model, signal)
        return `${model} is loaded in memory on "${name}".`
      },
    }),
    createTool({
      name: 'ollama_unload',
      description:
        'Drop a model out of memory, freeing its VRAM. The model stays installed; the next message using it simply pays the load time again.',
      inputSchema: ModelInput,
      declaration: changing,
      maxRetries: 0,
      async execute({ server, model }) {
        const { id, name } = findServer(server)
        await service.unload(id, model)
        return `${model} is out of memory on "${name}".`
      },
    }),
    createTool({
      name: 'ollama_remove',
      description:
        'Delete a model from an Ollama server, freeing its disk. IRREVERSIBLE: getting it back means downloading the gigabytes again. Only do this when the user asked for that model to go — never to "make room" on your own initiative.',
      inputSchema: ModelInput,
      // Whoever has agreed to one deletion has not agreed to the next.
      declaration: { ...changing, asks: 'always' },
      maxRetries: 0,
      // A name that fits several servers, or none, throws in `findServer`, before anything is
      // deleted.
      async execute({ server, model }) {
        const { id, name } = findServer(server)
        await service.remove(id, model)
        return `Deleted ${model} from "${name}".`
      },
    }),
  ]
}

/** Finds the server that an agent means. Of several with one name, none is picked. */
function resolveServer(servers: readonly Server[], server: string | undefined): Server {
  // Splits off the first server, so that "none", "exactly one" and "several" can be told apart
  // below.
  const [only, ...others] = servers
  if (!only)
    throw new Error('There are no Ollama servers registered in this app. Add one in Settings → Providers first.')
  // A sole server stands in only for a missing name. A wrong name fails even then, so that a call
  // meant for another server does not reach this one.
  if (server === undefined) {
    if (others.length === 0) return only
    const names = servers.map(({ name }) => `"${name}"`).join(', ')
    throw new Error(
      `There are ${servers.length} Ollama servers, so you must say which one: ${names}. Pass it in \`server\`.`,
    )
  }
  // Case does not count: "ATTIC" fits both "Attic" and "attic", and so does "attic" itself, as an
  // exact spelling gets no preference.
  const named = servers.filter(({ name }) => name.toLowerCase() === server.toLowerCase())
  // An id goes before a name and must match exactly. So a server whose name is the id of another
  // cannot take its place, and servers with one name can still be reached.
  const found = servers.find(({ id }) => id === server) ?? (named.length === 1 ? named[0] : undefined)
  if (found) return found
  // Lists ids instead of names here, since the names are what could not tell the servers apart.
  if (named.length > 1) {
    const ids = named.map(({ id }) => id).join(', ')
    throw new Error(`More than one Ollama server is called "${server}". Use its id instead: ${ids}.`)
  }
  const registered = servers.map(({ id, name }) => `"${name}" (${id})`).join(', ')
  throw new Error(`There is no Ollama server called "${server}". Registered ones: ${registered}.`)
}

/**
 * Writes one line, such as "- llama3.1:8b (4.9 GB, 8.0B, Q4_K_M), 131072 ctx, capabilities:
 * completion/tools". Parts that a model lacks are left out with their commas.
 */
function describeModel(model: OllamaModel): string {
  const { name, sizeBytes, details, contextLength, capabilities = [], loaded, remoteHost } = model
  const { parameterSize, quantizationLevel } = details
  // A size of 0 is dropped instead of being shown as "0.0 GB".
  const size = sizeBytes > 0 ? toGigabytes(sizeBytes) : undefined
  const facts = [size, parameterSize, quantizationLevel].filter(Boolean).join(', ')
  const context = contextLength === undefined ? '' : `, ${contextLength} ctx`
  const abilities = capabilities.length > 0 ? `, capabilities: ${capabilities.join('/')}` : ''
  const memory = loaded ? ` — LOADED (${toGigabytes(loaded.vramBytes)} in VRAM)` : ''
  // Tells an agent, before it chooses the model, that the conversation leaves the server for
  // another host.
  const elsewhere = remoteHost ? ` — RUNS AT ${remoteHost}, which gets the whole conversation` : ''
  return `- ${name} (${facts})${context}${abilities}${memory}${elsewhere}`
}

/**
 * Counts in decimal units with one digit: 4,900,000,000 bytes are "4.9 GB", and 40,000,000 bytes
 * already round down to "0.0 GB".
 */
function toGigabytes(bytes: number): string {
  return `${(bytes / 1e9).toFixed(1)} GB`
}
