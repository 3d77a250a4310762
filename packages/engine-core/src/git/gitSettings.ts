export type GitSetting = readonly [name: string, value: string]

/** Lays settings over those of the machine, the person and the repository. */
export function addGitSettings(env: NodeJS.ProcessEnv, settings: readonly GitSetting[]): NodeJS.ProcessEnv {
  // The person may have given git settings in the same way.
  const count = Number(env.GIT_CONFIG_COUNT ?? 0)
  const entries = settings.flatMap(([name, value], index) => [
    [`GIT_CONFIG_KEY_${count + index}`, name],
    [`GIT_CONFIG_VALUE_${count + index}`, value],
  ])
  return { ...env, GIT_CONFIG_COUNT: String(count + settings.length), ...Object.fromEntries(entries) }
}

/**
 * Git runs programs that the settings of a repository name, and takes any folder with the right files for a bare one. Agents
 * write such files unasked, but no ".git", so git goes by that alone.
 */
export const onlyRealRepositories: GitSetting = ['safe.bareRepository', 'explicit']
