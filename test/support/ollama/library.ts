/** A model that exists only by its description. */
export interface PretendModel {
  name: string
  sizeBytes: number
  parameterSize?: string
  quantization?: string
  /** How many tokens it could hold. */
  contextLength?: number
  capabilities?: readonly string[]
  /** Where it runs, if not on the server that lists it. */
  remoteHost?: string
}

const GB = 1e9
const AGENT_MODEL = ['completion', 'tools', 'thinking']

/** What the pretend registry offers, and servers can download. Names of its hub begin with "hf.co/". */
export const LIBRARY: readonly PretendModel[] = [
  { name: 'qwen3:8b', sizeBytes: 5.2 * GB, parameterSize: '8.2B', contextLength: 40_960, capabilities: AGENT_MODEL },
  {
    name: 'qwen3:latest',
    sizeBytes: 5.2 * GB,
    parameterSize: '8.2B',
    contextLength: 40_960,
    capabilities: AGENT_MODEL,
  },
  { name: 'qwen3:4b', sizeBytes: 2.5 * GB, parameterSize: '4.0B', contextLength: 262_144, capabilities: AGENT_MODEL },
  {
    name: 'llama3.1:8b',
    sizeBytes: 4.9 * GB,
    parameterSize: '8.0B',
    contextLength: 131_072,
    capabilities: ['completion', 'tools'],
  },
  { name: 'gemma:2b', sizeBytes: 1.7 * GB, parameterSize: '3B', contextLength: 8_192, capabilities: ['completion'] },
  {
    name: 'hf.co/pretend/small-coder-GGUF',
    sizeBytes: 1.1 * GB,
    parameterSize: '1.5B',
    quantization: 'Q4_K_M',
    contextLength: 32_768,
    capabilities: AGENT_MODEL,
  },
  {
    name: 'hf.co/pretend/large-coder-GGUF',
    sizeBytes: 18.6 * GB,
    parameterSize: '30.5B',
    quantization: 'Q4_K_M',
    contextLength: 262_144,
    capabilities: ['completion'],
  },
]

/** The name that a server gives to a model: "Qwen3" is "qwen3:latest". */
export function nameModel(typed: string): string {
  const name = typed.toLowerCase()
  return name.lastIndexOf(':') > name.lastIndexOf('/') ? name : `${name}:latest`
}

/** A quantization names one file of a repository, so the tag of a name from the hub is left aside. */
export function findInLibrary(typed: string): PretendModel | undefined {
  const name = nameModel(typed)
  const repository = name.slice(0, name.lastIndexOf(':'))
  return LIBRARY.find((model) => {
    const known = model.name.toLowerCase()
    return known === name || (known === repository && known.includes('/'))
  })
}
