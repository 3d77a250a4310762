/** Reads a variable of the environment. Nothing for one that is unset, or says neither yes nor no. */
export function readEnvFlag(name: string): boolean | undefined {
  const value = process.env[name]?.trim().toLowerCase() ?? ''
  if (['1', 'true', 'yes', 'on'].includes(value)) return true
  return ['0', 'false', 'no', 'off'].includes(value) ? false : undefined
}
