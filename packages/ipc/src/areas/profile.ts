import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

const text = z.string().min(1)

/** A model on which an agent can run. What it leaves open is as in the session. */
const ProfileModel = z.strictObject({
  providerId: text.optional(),
  modelId: text.optional(),
  reasoningEffort: text.optional(),
})
export type ProfileModel = z.infer<typeof ProfileModel>

/** Whether it belongs to the person or to a project, which brings it along. */
const ProfileScope = z.enum(['global', 'project'])
export type ProfileScope = z.infer<typeof ProfileScope>

/** What a person says of an agent to which others can hand work. */
export const ProfileDraft = z.strictObject({
  name: z.string(),
  /** When to use it, for the agents that choose. */
  description: z.string(),
  scope: ProfileScope,
  /** The best first. Without any the agent runs on the model of the session. */
  models: z.array(ProfileModel),
  /** On the model of the session. */
  reasoningEffort: text.optional(),
  /** All of the session when absent, and none for an empty list. The same holds for the skills. */
  tools: z.array(text).optional(),
  skills: z.array(text).optional(),
  /** How many times it may ask its model in one task. */
  maxIterations: z.int().positive().optional(),
  systemPrompt: z.string(),
})
export type ProfileDraft = z.infer<typeof ProfileDraft>

export interface AgentProfile extends ProfileDraft {
  /** Its file, by which it is known. */
  path: string
  /** One of the project has the same name and runs in its place. */
  shadowed: boolean
}

export interface ProfileListing {
  profiles: AgentProfile[]
  /** The files from which no profile could be read. */
  errors: { path: string; message: string }[]
}

/** A tool that a profile can name. */
export interface ProfileTool {
  name: string
  description: string
  /** It only looks at files or the conversation. */
  isReadOnly: boolean
}

/** Whether the examples of the first start were written. A person who deletes them does not get them back. */
export const profilesSeeded = setting('profiles.seeded', {
  schema: z.boolean(),
  default: false,
  changedBy: 'service',
})

/**
 * The profiles from the cheapest to the most capable, as the person has put them: when an agent fails a task of a plan, the
 * next one tries it. Without any, the order follows from the profiles.
 */
export const escalationOrder = setting('profiles.escalationOrder', {
  schema: z.custom<string[] | null>(
    (value) =>
      value === null || (Array.isArray(value) && value.every((name) => typeof name === 'string' && name.trim() !== '')),
    {
      error: ({ input }) => `profiles.escalationOrder must be an array of profile names, got ${JSON.stringify(input)}`,
    },
  ),
  default: null,
  travels: 'value',
  mustBeValid: true,
})

/** Whose project is meant. Without a session there are only the person's own profiles. */
const Place = z.strictObject({ sessionId: text.optional() })

const inWindow = { permission: LOCAL, remote: 'local-only' } as const

export const profileChannels = {
  /** Lists the profiles of the session's project, or of a folder of the sidebar in which no session works. */
  'profile:list': channel(inWindow, Place.extend({ folder: text.optional() })).answers<ProfileListing>(),
  /** Makes a profile, or changes the one at `previousPath`, whatever was its name or scope. */
  'profile:save': channel(
    inWindow,
    Place.extend({ profile: ProfileDraft, previousPath: text.optional() }),
  ).answers<ProfileListing>(),
  /** Lists the tools of the session's agent, without those of MCP servers. */
  'profile:tools': channel(inWindow, Place).answers<ProfileTool[]>(),
  'profile:delete': channel(inWindow, Place.extend({ path: text })).answers<ProfileListing>(),
} satisfies ChannelArea<'profile'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof profileChannels> {}
  interface Settings extends SettingValues<typeof escalationOrder> {}
  interface EventPayloads {
    /** A profile was saved or deleted through the application. */
    'profiles-changed': { scope: ProfileScope }
  }
}
