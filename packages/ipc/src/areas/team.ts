import type { PermissionCode } from '@loomdesk/access'
import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'

export interface Organization {
  id: string
  name: string
  slug: string
  /** The person's own. */
  personal: boolean
  /** The code of the person's role in it. */
  role: string
}

export type TeamFailure =
  | 'offline'
  | 'session_invalid'
  | 'too_many_requests'
  /** The service lacks what was asked of it. */
  | 'server_outdated'
  | 'server_error'
  | 'no_organization'

export type TeamResult<Success> = ({ ok: true } & Success) | { ok: false; error: TeamFailure }

export const teamChannels = {
  'team:organizations': channel({ permission: LOCAL, remote: 'auth:read' }, z.undefined()).answers<
    TeamResult<{ organizations: Organization[] }>
  >(),
  /** Chooses one when none is active or the person has left it. */
  'team:activeOrganization': channel({ permission: LOCAL, remote: 'auth:read' }, z.undefined()).answers<
    TeamResult<{ activeOrganizationId: string; organizations: Organization[] }> & {
      /** What the person's role there allows. While the service does not answer, it is the last known role. */
      permissions: PermissionCode[]
      /** In which the person works, or worked when the service last answered. */
      lastOrganizationId?: string
    }
  >(),
} satisfies ChannelArea<'team'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof teamChannels> {}
  interface EventPayloads {
    /** Another organization is active now, or the person has another role in it. */
    'organization-changed': { organizationId: string }
  }
}
