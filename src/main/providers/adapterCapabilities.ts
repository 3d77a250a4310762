/*
 * Maps an engine provider id to one flat record of what an agent can do there. Shared feature sets
 * are spread into one another, later keys winning over earlier ones, and a Map holds the result
 * for each id. The resolver looks an id up and adds it to the record; an id that the Map lacks
 * gets every feature switched off.
 */
import type { AdapterCapabilities } from '@loomdesk/ipc/areas/provider'

type Features = Omit<AdapterCapabilities, 'providerId'>

/**
 * Spread before the exceptions, so that an entry can switch single features off after it:
 * 'gemini-cli' loses approvals, mcp and subagents and keeps the other four.
 */
const EVERYTHING = {
  streaming: true,
  tools: true,
  approvals: true,
  cancellation: true,
  mcp: true,
  subagents: true,
  attachments: true,
}

const ORDINARY = { fastMode: false, fastModeCost: 'unknown', fastModeLatency: 'unknown', advisor: false } as const
/**
 * Leaves out advisor, unlike ORDINARY, so whoever spreads this has to set it as well.
 */
const FAST = { fastMode: true, fastModeCost: 'higher', fastModeLatency: 'lower' } as const

/** The features of providers whose models the engine's own agents use. */
const NATIVE: Features = { adapter: 'native', ...EVERYTHING, ...ORDINARY }
const CODEX: Features = { adapter: 'oauth-cli', ...EVERYTHING, subagents: false, ...FAST, advisor: true }

/** The features by the engine's id of a provider. */
const CAPABILITIES = new Map<string, Features>([
  ['anthropic', NATIVE],
  ['openai', NATIVE],
  ['gemini', NATIVE],
  ['zai', NATIVE],
  ['zai-coding-plan', NATIVE],
  ['openai-compatible', NATIVE],
  ['ollama', NATIVE],
  ['lmstudio', NATIVE],
  ['claude-code', { adapter: 'subscription-cli', ...EVERYTHING, ...ORDINARY }],
  ['openai-codex-cli', { ...CODEX, advisor: false }],
  ['openai-codex', CODEX],
  ['openai-codex-oauth', CODEX],
  ['gemini-cli', { adapter: 'oauth-cli', ...EVERYTHING, approvals: false, mcp: false, subagents: false, ...ORDINARY }],
  ['opencode', { adapter: 'oauth-cli', ...EVERYTHING, subagents: false, ...ORDINARY }],
  ['antigravity', { ...NATIVE, adapter: 'bridge', subagents: false }],
])

const NOTHING: Features = {
  adapter: 'unknown',
  streaming: false,
  tools: false,
  approvals: false,
  cancellation: false,
  mcp: false,
  subagents: false,
  attachments: false,
  ...ORDINARY,
}

/** What an agent can do with a provider, whichever of its models is chosen. */
export function resolveProviderCapabilities(engineProviderId: string): AdapterCapabilities {
  // The id is trimmed for the lookup only: ' openai ' finds the features of 'openai', but
  // providerId keeps the spaces. Case counts, so 'OpenAI' gets NOTHING.
  return { providerId: engineProviderId, ...(CAPABILITIES.get(engineProviderId.trim()) ?? NOTHING) }
}
