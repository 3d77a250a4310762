// The start file of the desktop application. The browser takes longer to come up than all else, so this file imports only
// what starts it. `application.ts` is loaded meanwhile.

import { join } from 'node:path'
import { launchShell } from '@loomdesk/desktop-shell/launch'
import { formatError } from '@loomdesk/engine-shared/browser'
import { getDataDir, nameHome, prepareDataDir } from './dataDir/index.ts'

const launchArguments = process.argv.slice(2)

try {
  nameHome()
  await prepareDataDir()
  const launch = await launchShell({
    applicationName: 'LoomDesk',
    launchArguments,
    headless: launchArguments.includes('--headless'),
    crashDumpsDir: join(getDataDir(), 'crash-dumps'),
  })
  if (!launch) {
    // The running instance has received the launch arguments.
    console.log('LoomDesk is already running and shows its window.')
    process.exit(0)
  }
  const { runApplication } = await import('./application.ts')
  await runApplication(launch)
} catch (error) {
  // Without its window there is no application. The person reads why in one line.
  console.error(formatError(error))
  process.exit(1)
}
