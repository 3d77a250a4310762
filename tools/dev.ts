import { spawn, type ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { build, createServer, mergeConfig } from 'vite'
import { requireBrowser } from './browser.ts'
import { bridgeScript, mainProcess } from './bundles.ts'
import { projectRoot } from './process.ts'

// The page reloads by itself; the main process is built again and started anew when its sources change.
requireBrowser()
const server = await createServer({ configFile: join(projectRoot, 'vite.config.ts') })
await server.listen()
const address = server.resolvedUrls?.local[0]
await build(bridgeScript)

let application: ChildProcess | undefined
// The development server waits for the window before it ends.
process.once('SIGTERM', () => application?.kill())
await build(
  mergeConfig(mainProcess, {
    build: { watch: {} },
    plugins: [{ name: 'restart', writeBundle: restart }],
  }),
)

async function restart(): Promise<void> {
  const previous = application
  application = undefined
  if (previous?.kill()) await new Promise((ended) => previous.once('exit', ended))
  const started = spawn(process.execPath, ['dist/main/main.js', `--dev-server=${address}`, ...process.argv.slice(2)], {
    cwd: projectRoot,
    stdio: 'inherit',
  })
  started.once('exit', (code) => {
    // Closing the window ends the session; a restart has already put another process in this one's place.
    if (application === started) process.exit(code ?? 0)
  })
  application = started
}
