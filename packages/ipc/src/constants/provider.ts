/** "always" is for models that cannot be told not to think, and "auto" leaves it to what is known of them. */
export const THINKING_MODES = ['auto', 'optional', 'always'] as const

/** The efforts of a model, lowest first. */
export const EFFORT_SCALES = ['none', 'low-medium-high', 'low-high-max', 'low-medium-high-xhigh-max'] as const
