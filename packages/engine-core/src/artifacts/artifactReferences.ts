import { isRecord } from '@loomdesk/engine-shared'

/** The ids of kept outputs and of attachments. */
const REFERENCE = /\b(?:art|att)_[A-Za-z0-9-]{10,80}\b/g

/** The kept files that texts of a value name, at any depth, in the order met. */
export function artifactReferences(value: unknown): Set<string> {
  if (typeof value === 'string') return new Set(value.match(REFERENCE))
  const members = Array.isArray(value) ? value : isRecord(value) ? Object.values(value) : []
  return new Set(members.flatMap((member) => [...artifactReferences(member)]))
}

export function containsArtifactReference(value: unknown): boolean {
  return artifactReferences(value).size > 0
}

/** Puts new ids in the place of old ones. Keys stay, and so do thoughts: their signature fits only their text. */
export function rewriteArtifactReferences<Value>(value: Value, replacements: ReadonlyMap<string, string>): Value {
  if (!containsArtifactReference(value)) return value
  const rewrite = (member: unknown): unknown => {
    if (typeof member === 'string') return member.replace(REFERENCE, (id) => replacements.get(id) ?? id)
    if (Array.isArray(member)) return member.map(rewrite)
    if (!isRecord(member) || member.type === 'thinking') return member
    return Object.fromEntries(Object.entries(member).map(([key, inner]) => [key, rewrite(inner)]))
  }
  return rewrite(value) as Value
}
