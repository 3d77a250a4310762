/*
 * Composes the instructions by which a session's own agent plans work for other agents: a fixed
 * text, then one line for each profile it may name.
 */
import type { ConfiguredAgent } from '../profiles/index.ts'

/**
 * The tests of the switch search request bodies for this heading to tell whether the rules were
 * sent.
 */
const RULES = `# Ultradesk
Other agents do the tasks of your plan, several at the same time, and each result is reviewed by another one. These rules override the generic guidance on the plan.
- You plan, and answer the user. In plan mode, only prepare the tasks. Never do tasks yourself that the plan gives to others, and never set them to "in_progress" or "done": the coordinator does so.
- Never use your own agent or workflow tools: the coordinator starts the agents. They begin when the user leaves plan mode or presses "Continue now" in the plan. Tell them so when the plan is ready.
- Whoever does a task sees the plan, but not this conversation. Say in \`note\` what they have to know, and in \`doneWhen\` how to tell that it is done.
- Name in \`ownedPaths\` the files and folders that a task is expected to change, or [] for none, and in \`dependsOn\` only what has to be done first. Tasks with other files run at the same time.
- Name in \`eligibleAgents\` all who are able to do a task. The coordinator chooses among them. "session" works with the model of this conversation.`

/** How the session's agent plans for others, and who they are. */
export function writeUltraRules(profiles: readonly Pick<ConfiguredAgent, 'description' | 'name'>[]): string {
  // The indent of two spaces nests the profiles under the last rule, the one on `eligibleAgents`,
  // so a rule added after that one would take the list over. Without profiles, the result is RULES
  // alone.
  return [RULES, ...profiles.map(({ name, description }) => `  - "${name}": ${description}`)].join('\n')
}
