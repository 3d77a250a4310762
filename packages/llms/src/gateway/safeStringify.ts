import { safeJsonStringify } from '@loomdesk/engine-shared'

/** JSON text of any value. What was written once already, anywhere in it, becomes "[Circular]". */
export function safeStringify(value: unknown): string {
  const seen = new WeakSet<object>()
  try {
    // The declared type leaves out that functions and nothing have no JSON text.
    const text: string | undefined = JSON.stringify(value, (_key, member: unknown) => {
      if (typeof member === 'bigint') return member.toString()
      if (typeof member !== 'object' || member === null) return member
      if (seen.has(member)) return '[Circular]'
      seen.add(member)
      return member
    })
    return text ?? ''
  } catch {
    return safeJsonStringify(value)
  }
}
