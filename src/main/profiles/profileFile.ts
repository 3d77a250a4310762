import { AgentConfigError, type ConfiguredAgentConfig, parseConfiguredAgentConfig } from '@loomdesk/engine-core/agents'
import { changeMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { ProfileDraft } from '@loomdesk/ipc/areas/profile'

/** Reads a profile's file, or says what is wrong with it in the person's language. */
export function parseProfile(content: string): ConfiguredAgentConfig {
  try {
    return parseConfiguredAgentConfig(content)
  } catch (error) {
    if (!(error instanceof AgentConfigError)) throw error
    throw localizedError(error.message, `profileProblem.${error.code}`, error.params)
  }
}

/** Writes what a person has said of an agent into its file. All else that stands in the file's head stays. */
export function writeProfile(previous: string, draft: ProfileDraft): string {
  const head = {
    name: draft.name.trim(),
    description: draft.description.trim(),
    models: draft.models.length > 0 ? draft.models : undefined,
    reasoningEffort: draft.models.length === 0 ? draft.reasoningEffort : undefined,
    tools: draft.tools,
    skills: draft.skills,
    maxIterations: draft.maxIterations,
    // How a single model was written before there were lists.
    providerId: undefined,
    modelId: undefined,
  }
  return changeMarkdownFrontmatter(previous, head, `\n${draft.systemPrompt.trim()}\n`)
}
