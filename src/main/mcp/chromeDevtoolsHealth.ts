/*
 * Tells whether a Chrome on this machine can be reached, by reading the port that Chrome leaves in
 * its profile folder and trying a connection to it. An accepted connection means `ready`.
 * Otherwise the answer is `closed` when the program exists at a known path, and `missing` when it
 * does not.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import type { ChromeHealth } from '@loomdesk/ipc/areas/mcp'

const ANSWER_MS = 2_000

interface Place {
  programs: readonly string[]
  profile: string
}

/** Whether the person's Chrome lets programs on this machine connect to it. */
export async function checkChromeHealth(home: string): Promise<ChromeHealth> {
  const { programs, profile } = findChrome(home)
  // Chrome names the port there, also when it has ended since.
  const port = Number.parseInt(await readFile(join(profile, 'DevToolsActivePort'), 'utf8').catch(() => ''), 10)
  // Without the file the text is empty and parses to NaN, which fails the first comparison. The
  // range matters because `connect` throws for a port outside it, and that call stands before the
  // `try`.
  if (port > 0 && port < 65_536 && (await answers(port))) return { status: 'ready' }
  return { status: programs.some((program) => existsSync(program)) ? 'closed' : 'missing' }
}

function findChrome(home: string): Place {
  if (process.platform === 'darwin') {
    return {
      programs: ['/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
      profile: join(home, 'Library/Application Support/Google/Chrome'),
    }
  }
  if (process.platform === 'win32') {
    return {
      programs: [String.raw`C:\Program Files\Google\Chrome\Application\chrome.exe`],
      profile: join(process.env.LOCALAPPDATA ?? join(home, 'AppData', 'Local'), 'Google', 'Chrome', 'User Data'),
    }
  }
  return {
    programs: ['/usr/bin/google-chrome', '/usr/bin/google-chrome-stable'],
    profile: join(home, '.config', 'google-chrome'),
  }
}

async function answers(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1')
  try {
    // A refused connection and the timeout both reject here, so both end as false.
    await once(socket, 'connect', { signal: AbortSignal.timeout(ANSWER_MS) })
    return true
  } catch {
    return false
  } finally {
    socket.destroy()
  }
}
