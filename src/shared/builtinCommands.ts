/** What people type for the application itself. No skill of the same name takes its place. */
export const BUILTIN_COMMANDS = [
  '/clear',
  '/compact',
  '/help',
  '/aside',
  '/answer',
  '/goal',
  '/recordar',
  '/olvidar',
  '/memoria',
  '/style',
] as const

export type BuiltinCommand = (typeof BUILTIN_COMMANDS)[number]
