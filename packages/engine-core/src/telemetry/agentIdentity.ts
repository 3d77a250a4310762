import { isRecord, withoutUndefined } from '@loomdesk/engine-shared'

/** Which agent of a session an event is about. */
export interface TelemetryAgentIdentity {
  agentId: string
  agentKind: 'root' | 'subagent' | 'squad_lead' | 'squad_squadmate'
  conversationId?: string
  parentAgentId?: string
  createdByAgentId?: string
  isSubagent: boolean
  squadId?: string
  squadName?: string
  squadRole?: 'lead' | 'squadmate'
  squadAgentId?: string
}

type AgentContext = Partial<Omit<TelemetryAgentIdentity, 'agentKind' | 'isSubagent'>>

/** Answers nothing for an agent without an id. */
export function buildTelemetryAgentIdentity({ squadRole, ...ids }: AgentContext): TelemetryAgentIdentity | undefined {
  const { agentId, parentAgentId, createdByAgentId = parentAgentId, ...others } = trimAll(ids)
  if (agentId === undefined) return undefined
  const isSubagent = parentAgentId !== undefined
  const ownKind = isSubagent ? 'subagent' : 'root'
  const agentKind = squadRole === undefined ? ownKind : (`squad_${squadRole}` as const)
  return {
    agentId,
    agentKind,
    isSubagent,
    ...withoutUndefined({ parentAgentId, createdByAgentId, squadRole, ...others }),
  }
}

interface AgentEventMetadata {
  agentId?: string
  conversationId?: string
  parentAgentId?: string
}

/** Whose event it is, as far as it says so. */
export function extractAgentEventMetadata(event: unknown): AgentEventMetadata {
  const { agentId, conversationId, parentAgentId } = isRecord(event) ? event : {}
  const texts = Object.entries({ agentId, conversationId, parentAgentId }).filter(([, id]) => typeof id === 'string')
  return Object.fromEntries(texts)
}

interface UsageOrigin {
  /** It comes from the agent that people talk to. */
  isPrimaryAgentEvent: boolean
  /** Go before what the event says. */
  overrides?: { agentId?: string; squadAgentId?: string }
  eventMetadata?: AgentEventMetadata
}

/** Names the agent under which the usage of an event is added up. */
export function resolveUsageAgentKey({ isPrimaryAgentEvent, overrides = {}, eventMetadata = {} }: UsageOrigin): string {
  const { agentId, squadAgentId } = overrides
  const [candidates, otherwise] = isPrimaryAgentEvent
    ? [[agentId, eventMetadata.agentId, squadAgentId], 'root']
    : [[squadAgentId, agentId, eventMetadata.agentId, eventMetadata.conversationId], 'unknown']
  return candidates.map((id) => id?.trim()).find(Boolean) ?? otherwise
}

/** The skill that a tool call asks for. */
export function extractSkillNameFromToolInput(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined
  const key = ['skill', 'skill_name', 'skillName'].find((name) => name in input)
  const name = key && input[key]
  return typeof name === 'string' ? name.trim() || undefined : undefined
}

function trimAll<Ids extends Record<string, string | undefined>>(ids: Ids): Partial<Ids> {
  const trimmed = Object.entries(ids).map(([key, id]) => [key, id?.trim() || undefined])
  return Object.fromEntries(trimmed)
}
