/** The headings at which a system prompt begins to differ from session to session. */
const DYNAMIC_SUFFIX_MARKERS = ['\n\nEnvironment:\n', '\n\n# Environment\n']

/**
 * Adds rules to a system prompt. They stand before what changes between sessions, so that providers find the beginning
 * of the prompt in their cache.
 */
export function mergeSystemPromptRules(systemPrompt: string, rules: readonly string[]): string {
  const base = systemPrompt.trim()
  const additional = rules
    .map((rule) => rule.trim())
    .filter(Boolean)
    .join('\n\n')
  if (!base || !additional) return base || additional

  const positions = DYNAMIC_SUFFIX_MARKERS.map((marker) => base.indexOf(marker)).filter((position) => position >= 0)
  if (positions.length === 0) return `${base}\n\n${additional}`
  const start = Math.min(...positions)
  return `${base.slice(0, start).trimEnd()}\n\n${additional}${base.slice(start)}`
}
