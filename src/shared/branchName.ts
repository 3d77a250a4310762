import { toSlug } from './slug.ts'

/** The branch of a new session's copy, after what the session is to do. */
export function worktreeBranchName(prompt: string, suffix: string): string {
  const slug = toSlug(prompt).split('-', 6).join('-').slice(0, 48)
  return `loom/${slug || 'session'}-${suffix}`
}

/** Six random digits and letters. */
export function branchSuffix(): string {
  const values = crypto.getRandomValues(new Uint8Array(6))
  return Array.from(values, (value) => (value % 36).toString(36)).join('')
}
