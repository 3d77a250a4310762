export interface TeamEvents {
  /** Another organization is active now, with the person's role in it. */
  'organization-changed': { organizationId: string }
}
