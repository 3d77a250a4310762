import type { AgentProfile, ProfileDraft } from '@loomdesk/ipc/areas/profile'

/** A profile as its form holds it. */
export interface ProfileFields extends Omit<ProfileDraft, 'maxIterations'> {
  /** As it was typed. */
  maxIterations: string
}

export type ProfileProblem = 'description' | 'maxIterations' | 'name' | 'systemPrompt'

const blank: ProfileFields = {
  name: '',
  description: '',
  scope: 'global',
  models: [],
  maxIterations: '',
  systemPrompt: '',
}

export function readFields(profile?: AgentProfile): ProfileFields {
  if (!profile) return blank
  const { name, description, scope, models, reasoningEffort, tools, skills, systemPrompt } = profile
  const maxIterations = profile.maxIterations?.toString() ?? ''
  return { name, description, scope, models, reasoningEffort, tools, skills, maxIterations, systemPrompt }
}

/** The first field with something wrong in it. */
export function findProblem(fields: ProfileFields): ProfileProblem | undefined {
  const missing = (['name', 'description', 'systemPrompt'] as const).find((field) => fields[field].trim() === '')
  if (missing) return missing
  return /^(?:[1-9]\d*)?$/.test(fields.maxIterations.trim()) ? undefined : 'maxIterations'
}

export function toDraft({ maxIterations, reasoningEffort, ...fields }: ProfileFields): ProfileDraft {
  return {
    ...fields,
    ...(maxIterations.trim() !== '' && { maxIterations: Number(maxIterations) }),
    // Each model of a list has an effort of its own.
    ...(reasoningEffort && fields.models.length === 0 && { reasoningEffort }),
  }
}
