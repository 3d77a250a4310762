/*
 * Starts the program at login, in the way of each system: a desktop entry in the autostart folder,
 * a launch agent on macOS, a value under the Run key on Windows. The three objects share one
 * contract: `set` with a command registers it, `set(undefined)` removes it, and `isOn` tells
 * whether it is registered and not switched off by the system's own means. Nothing is cached, so
 * `isOn` reads the present state on each call. The platform decides once, on import, which object
 * is exported.
 */
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { formatDesktopEntry, quoteCommand } from './desktopEntry.ts'
import type { LoginItem } from './shell.ts'

const name = 'LoomDesk'

const desktopEntry: LoginItem = {
  async isOn() {
    const entry = existsSync(entryPath()) ? readFileSync(entryPath(), 'utf8') : undefined
    // This is how desktops switch an entry off.
    return entry !== undefined && !/^(Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/m.test(entry)
  },
  // Replaces the whole file, so a line that had switched the entry off goes with it.
  async set(command) {
    if (!command) {
      rmSync(entryPath(), { force: true })
      return
    }
    mkdirSync(dirname(entryPath()), { recursive: true })
    writeFileSync(entryPath(), formatDesktopEntry({ Name: name, Exec: quoteCommand(command) }))
  },
}

function entryPath(): string {
  // An empty variable counts like a missing one, hence `||` and not `??`.
  return join(process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config'), 'autostart', `${name}.desktop`)
}

const agentLabel = 'loomdesk.login'

const launchAgent: LoginItem = {
  async isOn() {
    if (!existsSync(agentPath())) return false
    // A failed call gives an empty text. The label is then not found in it, and the existing file
    // alone makes the item count as on.
    const disabled = await run('launchctl', 'print-disabled', `gui/${process.getuid!()}`)
    return !new RegExp(`"${agentLabel}" => (disabled|true)`).test(disabled)
  },
  async set(command) {
    if (!command) {
      rmSync(agentPath(), { force: true })
      return
    }
    // The ampersand goes first, or it would escape the result of the other: `a<b&c` becomes
    // `a&lt;b&amp;c`.
    const lines = command.map(
      (argument) => `<string>${argument.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`,
    )
    mkdirSync(dirname(agentPath()), { recursive: true })
    writeFileSync(
      agentPath(),
      `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
  <key>Label</key><string>${agentLabel}</string>
  <key>RunAtLoad</key><true/>
  <key>ProcessType</key><string>Interactive</string>
  <key>ProgramArguments</key><array>${lines.join('')}</array>
</dict></plist>
`,
    )
    // An agent that was disabled stays so even with a new file, so turning it on has to lift that
    // too. A failure here goes unnoticed, since `run` swallows it.
    await run('launchctl', 'enable', `gui/${process.getuid!()}/${agentLabel}`)
  },
}

function agentPath(): string {
  return join(homedir(), 'Library', 'LaunchAgents', `${agentLabel}.plist`)
}

const userKey = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion`
const runKey = String.raw`${userKey}\Run`
/** Where Windows notes what people have switched off. */
const approvalKey = String.raw`${userKey}\Explorer\StartupApproved\Run`

const registryEntry: LoginItem = {
  async isOn() {
    const isThere = (await run('reg', 'query', runKey, '/v', name)) !== ''
    // Without a noted approval the text is empty and the item is on. Of a value such as `0300`,
    // the pattern reads `0` and then the odd `3`, which means off; `0200` does not match.
    const approval = await run('reg', 'query', approvalKey, '/v', name)
    // An odd first byte says no.
    return isThere && !/REG_BINARY\s+[0-9A-F][13579BDF]/i.test(approval)
  },
  async set(command) {
    // Goes first in both cases, so that an earlier refusal does not outlast a new choice. When
    // there is none, the command fails and `run` ignores it.
    await run('reg', 'delete', approvalKey, '/v', name, '/f')
    if (!command) {
      await run('reg', 'delete', runKey, '/v', name, '/f')
      return
    }
    // No path of Windows holds a quotation mark.
    const line = command.map((argument) => `"${argument}"`).join(' ')
    // Not through `run`: a failure to register must reach the caller.
    await promisify(execFile)('reg', ['add', runKey, '/v', name, '/t', 'REG_SZ', '/d', line, '/f'])
  },
}

/** What the program says, and nothing when it fails: what it was asked for is not there. */
async function run(program: string, ...parameters: string[]): Promise<string> {
  try {
    return (await promisify(execFile)(program, parameters)).stdout
  } catch {
    return ''
  }
}

/**
 * Platforms without an item here fall back to the desktop entry.
 */
const items: Partial<Record<NodeJS.Platform, LoginItem>> = { darwin: launchAgent, win32: registryEntry }

export const loginItem = items[process.platform] ?? desktopEntry
