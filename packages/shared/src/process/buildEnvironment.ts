type BuildEnvironment = 'production' | 'development'

export interface BuildEnvironmentOptions {
  env?: NodeJS.ProcessEnv
  /** The arguments that Node.js itself was started with. */
  execArgv?: readonly string[]
}

/** Whether this is a build for people or one that is being worked on. */
export function resolveTarvoBuildEnv({
  env = process.env,
  execArgv = process.execArgv,
}: BuildEnvironmentOptions = {}): BuildEnvironment {
  return (
    normalizeBuildEnv(env.TARVO_BUILD_ENV) ??
    normalizeBuildEnv(env.NODE_ENV) ??
    (hasDevelopmentCondition(execArgv) ? 'development' : 'production')
  )
}

/** Tells an isolated child, which sees little else of its parent, which build it belongs to. */
export function withResolvedTarvoBuildEnv(
  environment: Record<string, string>,
  { execArgv }: Pick<BuildEnvironmentOptions, 'execArgv'> = {},
): Record<string, string> {
  return { ...environment, TARVO_BUILD_ENV: resolveTarvoBuildEnv({ env: environment, execArgv }) }
}

function normalizeBuildEnv(name: string | undefined): BuildEnvironment | undefined {
  const normalized = name?.trim().toLowerCase()
  return normalized === 'production' || normalized === 'development' ? normalized : undefined
}

function hasDevelopmentCondition(execArgv: readonly string[]): boolean {
  const args = execArgv.map((arg) => arg.trim()).filter((arg) => arg !== '')
  return args.some((arg, index) => {
    const conditions = arg === '--conditions' ? args[index + 1] : /^--conditions=(.*)/.exec(arg)?.[1]
    return conditions?.split(',').some((condition) => condition.trim() === 'development')
  })
}
