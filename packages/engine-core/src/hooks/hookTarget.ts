import type { HookEvent } from '@loomdesk/engine-shared'

/** A hook that a program hands over, beside those that people keep in files. */
export type HookTarget = CommandTarget | HttpTarget

interface CommandTarget {
  kind: 'command'
  /** The program first. */
  command: readonly string[]
  capabilities?: readonly string[]
}

/** It gets by POST what a program reads from its input, and answers what that would print. */
export interface HttpTarget {
  kind: 'http'
  url: string
  headers?: Readonly<Record<string, string>>
  capabilities?: readonly string[]
}

export type HookTargets = Readonly<Partial<Record<HookEvent, readonly HookTarget[]>>>

/** By what the log names it. An address may hold a key behind its path. */
export function nameTarget(target: HookTarget): string {
  if (target.kind === 'command') return target.command.join(' ')
  const address = URL.parse(target.url)
  return address ? address.origin + address.pathname : 'unknown address'
}
