import { delimiter, isAbsolute, join, resolve } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'

/** Git sets them for its hooks, `bisect run` and `rebase --exec`. Every git below would work in that one repository. */
const REPOSITORY_OF_GIT =
  /^GIT_(?:DIR|WORK_TREE|COMMON_DIR|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|PREFIX)$/

/**
 * The person's own environment, without what opens the application's stored secrets. `npm start` adds npm's variables to
 * it, and the programs of this project and of each folder above. With these, their commands would run another Node.js
 * and other tools than in their terminal.
 */
export function getUserEnvironment(
  env: NodeJS.ProcessEnv = process.env,
  execPath = process.execPath,
): NodeJS.ProcessEnv {
  // The application runs on node_modules/node/bin/node.
  const project = resolve(execPath, '../../../..')
  const programs = join('node_modules', '.bin')
  const isAddedByNpm = (folder: string) =>
    isAbsolute(folder) && folder.endsWith(programs) && isPathInside(resolve(folder, '../..'), project)
  const isStartedByNpm = env.npm_lifecycle_event !== undefined
  const entries = Object.entries(env)
    .filter(([name]) => name !== 'LOOMDESK_SECRET_PASSPHRASE' && !REPOSITORY_OF_GIT.test(name))
    .filter(([name]) => !(isStartedByNpm && /^(?:npm_.*|INIT_CWD|NODE)$/.test(name)))
    .map(([name, value]) => {
      if (name.toUpperCase() !== 'PATH') return [name, value]
      const folders = value?.split(delimiter).filter((folder) => !isAddedByNpm(folder))
      return [name, folders?.join(delimiter)]
    })
  return Object.fromEntries(entries) as NodeJS.ProcessEnv
}

/** Windows does not tell "Path" from "PATH", but a copy of its environment does. */
export function readVariable(env: NodeJS.ProcessEnv, name: string): string | undefined {
  if (env[name] !== undefined || process.platform !== 'win32') return env[name]
  const spelling = Object.keys(env).find((key) => key.toUpperCase() === name.toUpperCase())
  return spelling === undefined ? undefined : env[spelling]
}
