import { delimiter, resolve } from 'node:path'

/**
 * The person's own environment, without what opens the application's stored secrets. `npm start` adds this project's
 * programs and npm's variables to it, with which their commands would run another Node.js and other tools than in their
 * terminal.
 */
export function getUserEnvironment(
  env: NodeJS.ProcessEnv = process.env,
  execPath = process.execPath,
): NodeJS.ProcessEnv {
  // The application runs on node_modules/node/bin/node.
  const projectPrograms = resolve(execPath, '../../../.bin')
  const isStartedByNpm = env.npm_lifecycle_event !== undefined
  const entries = Object.entries(env)
    .filter(([name]) => name !== 'LOOMDESK_SECRET_PASSPHRASE')
    .filter(([name]) => !(isStartedByNpm && /^(?:npm_.*|INIT_CWD|NODE)$/.test(name)))
    .map(([name, value]) => {
      if (name.toUpperCase() !== 'PATH') return [name, value]
      const folders = value?.split(delimiter).filter((folder) => folder !== projectPrograms)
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
