// The entry of every npm script. It runs on whatever Node.js the machine has, installs the packages when they are
// missing or out of date, and hands over to the project's own Node.js, which runs TypeScript as it is.
import { spawn } from 'node:child_process'
import { existsSync, readFileSync, realpathSync } from 'node:fs'
import * as nodeModule from 'node:module'
import { constants } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const modules = join(root, 'node_modules')
const ownNode = join(modules, 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node')

const [command, ...args] = process.argv.slice(2)

const hasPackages = packagesAreCurrent()
if (!hasPackages) {
  console.log('Installing packages. The first time this takes about a minute…')
  const npm = process.env.npm_execpath
  const install = ['ci', '--no-audit', '--no-fund', '--loglevel=error']
  const code = npm
    ? await run(process.execPath, [npm, ...install])
    : await run('npm', install, process.platform === 'win32')
  if (code !== 0) process.exit(code)
}

// npm passes a signal on to its shell, which ends without telling anybody.
if (process.env.npm_lifecycle_event) {
  const shell = process.ppid
  setInterval(() => process.ppid === shell || process.kill(process.pid, 'SIGTERM'), 1_000).unref()
}

const script = join(root, 'tools', `${command}.ts`)
if (command === 'start' && hasPackages && process.execPath === realpathSync(ownNode)) {
  // People wait for this one, and it runs all day: npm has found the right Node.js, so it needs no second process.
  nodeModule.enableCompileCache(join(root, '.cache', 'node'))
  process.argv = [process.execPath, script, ...args]
  await import(pathToFileURL(script).href)
} else {
  process.exitCode = await run(ownNode, [script, ...args])
}

/** npm keeps a copy of the lock file beside what it installed; the two differ when packages were added or updated. */
function packagesAreCurrent() {
  const installedFile = join(modules, '.package-lock.json')
  if (!existsSync(installedFile) || !existsSync(ownNode)) return false
  const wanted = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')).packages
  const installed = JSON.parse(readFileSync(installedFile, 'utf8')).packages
  return Object.entries(wanted).every(([path, { version, link, optional, peer }]) => {
    if (!path.startsWith('node_modules/') || link) return true
    const found = installed[path]
    return found ? found.version === version : Boolean(optional || peer)
  })
}

function run(file, parameters, shell = false) {
  return new Promise((done) => {
    const path = [join(modules, '.bin'), process.env.PATH].join(delimiter)
    const child = spawn(file, parameters, { cwd: root, stdio: 'inherit', shell, env: { ...process.env, PATH: path } })
    // Ctrl+C reaches the child by itself; it decides when it has finished.
    const forward = (signal) => child.kill(signal)
    process.on('SIGINT', () => {})
    process.on('SIGTERM', forward)
    process.on('SIGHUP', forward)
    child.on('error', (error) => {
      console.error(error.message)
      done(1)
    })
    child.on('exit', (code, signal) => done(code ?? 128 + (constants.signals[signal] ?? 0)))
  })
}
