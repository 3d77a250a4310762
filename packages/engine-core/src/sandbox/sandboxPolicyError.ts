/** A process was refused before it started. */
export class SandboxPolicyError extends Error {
  override name = 'SandboxPolicyError'
}
