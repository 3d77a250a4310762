import { augmentNodeCommandForDebug } from '@loomdesk/engine-shared'

/** Names the variable with which a person chooses the program that runs scripts. */
const TARVO_JS_RUNTIME_PATH_ENV = 'TARVO_JS_RUNTIME_PATH'

export interface SubprocessRuntimeOptions {
  env?: NodeJS.ProcessEnv
  execPath?: string
  runtimeExecutable?: string
}

/** The program that runs a script in a process of its own. */
export function resolveSubprocessRuntimeExecutable(options: SubprocessRuntimeOptions = {}): string {
  const { env = process.env, execPath = process.execPath, runtimeExecutable } = options
  const chosen = runtimeExecutable?.trim() || env[TARVO_JS_RUNTIME_PATH_ENV]?.trim()
  if (chosen) return chosen
  const known = [execPath, env.BUN_EXEC_PATH, env.npm_node_execpath, env.NODE].map((path) => path?.trim() ?? '')
  return known.find(isRuntimeExecutable) ?? 'node'
}

/** The whole command line for a script, with a debugger in a development build. */
export function buildSubprocessSandboxCommand(
  args: readonly string[],
  options: SubprocessRuntimeOptions & { execArgv?: readonly string[]; name?: string } = {},
): string[] {
  const { env, execArgv, name } = options
  return augmentNodeCommandForDebug([resolveSubprocessRuntimeExecutable(options), ...args], {
    env,
    execArgv,
    debugRole: name === 'plugin-sandbox' ? 'plugin-sandbox' : 'sandbox',
  })
}

/** The application itself may be packed into a program that runs no other scripts. */
function isRuntimeExecutable(path: string): boolean {
  return /(?:^|[/\\])(?:node|nodejs|bun)(?:\.exe)?$/i.test(path)
}
