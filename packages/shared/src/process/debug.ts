import { win32 } from 'node:path'
import { resolveTarvoBuildEnv, type BuildEnvironmentOptions } from './buildEnvironment.ts'

export type DebugRole = 'hook' | 'plugin-sandbox' | 'sandbox'

/** Each kind of child process listens on a port of its own, so that a debugger can wait for it there. */
const ROLE_PORT_OFFSETS: Record<DebugRole, number> = { hook: 1, 'plugin-sandbox': 2, sandbox: 3 }

/**
 * Lets a debugger into a Node.js child process of a development build. TARVO_DEBUG_HOST and TARVO_DEBUG_PORT_BASE say
 * where; without them it is a free port of this machine. Any other command comes back as it is.
 */
export function augmentNodeCommandForDebug(
  command: readonly string[],
  { debugRole, ...build }: BuildEnvironmentOptions & { debugRole?: DebugRole } = {},
): string[] {
  const [launcher, ...args] = command
  if (launcher === undefined || !isNodeLauncher(launcher) || resolveTarvoBuildEnv(build) !== 'development') {
    return [...command]
  }
  const env = build.env ?? process.env
  const present = [...(env.NODE_OPTIONS ?? '').split(/\s+/), ...args]
  const added: string[] = []
  if (!present.some(isInspectFlag)) {
    added.push(`--inspect=${env.TARVO_DEBUG_HOST?.trim() || '127.0.0.1'}:${resolvePort(env, debugRole)}`)
  }
  if (!present.includes('--enable-source-maps')) added.push('--enable-source-maps')
  return [launcher, ...added, ...args]
}

function isNodeLauncher(program: string): boolean {
  return /^node(?:js)?(?:\.exe)?$/i.test(win32.basename(program))
}

function isInspectFlag(flag: string): boolean {
  return /^--inspect(?:-brk|-wait)?(?:=|$)/.test(flag)
}

/** 0 stands for a free port. Node.js does not start with a port below 1024. */
function resolvePort(env: NodeJS.ProcessEnv, role: DebugRole | undefined): number {
  const port = Number(env.TARVO_DEBUG_PORT_BASE || NaN) + (role ? ROLE_PORT_OFFSETS[role] : 0)
  return Number.isInteger(port) && port >= 1024 && port <= 65_535 ? port : 0
}
