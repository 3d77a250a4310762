import type { ExecutorOptions } from '@loomdesk/engine-core/executors'

type Bash = NonNullable<ExecutorOptions['bash']>
type Search = NonNullable<ExecutorOptions['search']>
type Editor = NonNullable<ExecutorOptions['editor']>

/** What can be set for the tools of a session, in one list. */
export interface ExecutorSettings
  extends
    Pick<ExecutorOptions, 'scope' | 'artifactStore'>,
    Pick<Bash, 'sandboxMode' | 'sandboxBackend' | 'shell' | 'maxOutputChars'>,
    Pick<Search, 'ripgrepPath'>,
    Pick<Editor, 'workspaceRoot' | 'allowedRoots' | 'onFilesChanged'> {
  bashTimeoutMs?: number
  searchMaxResults?: number
}

/** Hands each setting to the executors that know it. A group without settings is absent. */
export function resolveExecutorOptions(settings: ExecutorSettings): ExecutorOptions {
  const { scope, artifactStore, sandboxMode, sandboxBackend, shell, maxOutputChars, ripgrepPath } = settings
  const { workspaceRoot, allowedRoots, onFilesChanged, bashTimeoutMs, searchMaxResults } = settings
  const access = { workspaceRoot, allowedRoots }
  return (
    pickGiven({
      bash: pickGiven({ sandboxMode, sandboxBackend, shell, timeoutMs: bashTimeoutMs, maxOutputChars }),
      search: pickGiven({ maxResults: searchMaxResults, ripgrepPath }),
      fileRead: pickGiven(access),
      editor: pickGiven({ ...access, onFilesChanged }),
      applyPatch: pickGiven({ ...access, onFilesChanged }),
      scope,
      artifactStore,
    }) ?? {}
  )
}

/** Nothing when no value is given. */
function pickGiven<Values extends object>(values: Values): Values | undefined {
  const given = Object.entries(values).filter(([, value]) => value !== undefined)
  return given.length > 0 ? (Object.fromEntries(given) as Values) : undefined
}
