import { hash } from 'node:crypto'

/** What every model API accepts. */
const LONGEST_NAME = 64
const PREFIX = 'subagent_'
const DIGEST_LENGTH = 6

/** Gives each agent the name of the tool that runs it, in the order of their names. No two are the same. */
export function buildConfiguredAgentToolDescriptors<Agent extends { name: string }>(
  agents: readonly Agent[],
): (Agent & { toolName: string })[] {
  const taken = new Set<string>()
  return agents
    .toSorted((a, b) => a.name.localeCompare(b.name))
    .map((agent) => {
      const base = buildConfiguredAgentToolName(agent.name)
      let toolName = base
      for (let count = 2; taken.has(toolName); count++) {
        const suffix = `_${count}`
        toolName = base.slice(0, LONGEST_NAME - suffix.length) + suffix
      }
      taken.add(toolName)
      return { ...agent, toolName }
    })
}

function buildConfiguredAgentToolName(name: string): string {
  const body =
    name
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.join('_') ?? 'agent'
  const room = LONGEST_NAME - PREFIX.length
  if (body.length <= room) return PREFIX + body
  const digest = hash('sha256', name).slice(0, DIGEST_LENGTH)
  return `${PREFIX}${body.slice(0, room - 1 - DIGEST_LENGTH)}_${digest}`
}
