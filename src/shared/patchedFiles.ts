/** The files that a patch of an agent's names, in their order. None for any other text. */
export function listPatchedFiles(patch: unknown): string[] {
  if (typeof patch !== 'string') return []
  return Array.from(patch.matchAll(/^\*\*\* (?:Add|Update|Delete) File: (.+)$/gm), ([, path = '']) => path.trim())
}
