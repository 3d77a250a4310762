import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'
import type { AuthFailure } from './auth.ts'

export interface Organization {
  id: string
  name: string
  slug: string
  /** The person's own. */
  personal: boolean
  /** The code of the person's role in it. */
  role: string
}

export type TeamResult<Success> = ({ ok: true } & Success) | { ok: false; error: AuthFailure | 'no_organization' }

export const teamChannels = {
  'team:organizations': channel(LOCAL, z.undefined()).answers<TeamResult<{ organizations: Organization[] }>>(),
  /** Chooses one when none is active or the person has left it. */
  'team:activeOrganization': channel(LOCAL, z.undefined()).answers<
    TeamResult<{ activeOrganizationId: string; organizations: Organization[] }>
  >(),
} satisfies ChannelArea<'team'>

export interface TeamEvents {
  /** Another organization is active now, with the person's role in it. */
  'organization-changed': { organizationId: string }
}
