/** What a colour says. */
export type Tone = 'neutral' | 'accent' | 'success' | 'warning' | 'error'

/**
 * As a Record, it fails to compile when a new tone has no class.
 */
export const toneText: Record<Tone, string> = {
  neutral: 'text-muted',
  accent: 'text-accent',
  success: 'text-success',
  warning: 'text-warning',
  error: 'text-error',
}
