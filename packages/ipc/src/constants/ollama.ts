/** A model that its server lets read fewer tokens soon forgets what an agent was asked to do. */
export const SMALL_CONTEXT_TOKENS = 32_000
