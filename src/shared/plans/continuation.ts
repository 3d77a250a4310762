/** How a message ends with which the application lets an agent go on with its plan. The conversation knows it by that. */
export const PLAN_CLOSING = 'Never bypass permissions, a user pause, or unmet dependencies.'

/** How a message begins that tells a session's agent what the others have made of the plan. */
export const ULTRA_REPORT = 'Ultradesk report on the plan: '
