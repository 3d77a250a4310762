import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { formatDesktopEntry, quoteCommand } from './desktopEntry.ts'
import { ENTRY, NODE } from './installation.ts'

const run = promisify(execFile)

const name = 'LoomDesk'
const scheme = 'loomdesk'

interface MenuEntry {
  /** Starts the application. Its path stays the same through all updates. */
  launcher: string
  /** The folder of the version that runs. */
  folder: string
  /** A PNG file. */
  icon: string
}

/**
 * Puts the application into the system's menu, and has it open the links of its scheme. They stay with another program that
 * the person chooses for them later.
 */
export async function enterMenu(entry: MenuEntry): Promise<void> {
  if (process.platform === 'darwin') await makeApplet(entry)
  else if (process.platform === 'win32') await makeShortcut(entry)
  else await makeDesktopEntry(entry)
}

async function makeDesktopEntry({ launcher, icon }: MenuEntry): Promise<void> {
  const file = `${scheme}.desktop`
  const path = join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share'), 'applications', file)
  const handled = `x-scheme-handler/${scheme}`
  const content = formatDesktopEntry({
    Name: name,
    Exec: `${quoteCommand([launcher])} %u`,
    // Desktops hide an entry whose program is gone.
    TryExec: launcher,
    Icon: icon,
    Categories: 'Development;',
    MimeType: `${handled};`,
    StartupWMClass: name,
  })
  const earlier = read(path)
  if (earlier === content) return
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  if (earlier === undefined) await run('xdg-mime', ['default', file, handled])
}

/** Makes an application of the form that macOS wants: only these are in the menu and get links. */
async function makeApplet({ launcher }: MenuEntry): Promise<void> {
  const applet = join(homedir(), 'Applications', `${name}.app`)
  const noteFile = join(applet, 'Contents', 'Resources', 'launcher')
  if (read(noteFile) === launcher) return
  const start = `do shell script quoted form of ${JSON.stringify(launcher)}`
  const script = `on run
  ${start} & " > /dev/null 2>&1 &"
end run
on open location theLink
  ${start} & " " & quoted form of theLink & " > /dev/null 2>&1 &"
end open location`
  mkdirSync(dirname(applet), { recursive: true })
  await run('osacompile', ['-o', applet, '-e', script])
  const properties = join(applet, 'Contents', 'Info.plist')
  const linkTypes = JSON.stringify([{ CFBundleURLName: name, CFBundleURLSchemes: [scheme] }])
  await run('plutil', ['-replace', 'CFBundleIdentifier', '-string', `${scheme}.launcher`, properties])
  await run('plutil', ['-replace', 'CFBundleURLTypes', '-json', linkTypes, properties])
  writeFileSync(noteFile, launcher)
  // The changes have made its signature invalid.
  await run('codesign', ['--force', '--sign', '-', applet])
}

/** Each version enters itself: a link could make the launcher's command interpreter run something else. */
async function makeShortcut({ folder }: MenuEntry): Promise<void> {
  // Without it, a console would stay open beside the window.
  const host = 'conhost.exe'
  const parameters = `--headless "${join(folder, NODE)}" "${join(folder, ENTRY)}"`
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const set = (path: string, ...value: string[]) => run('reg', ['add', `${key}${path}`, ...value, '/f'])
  await set('', '/ve', '/d', `URL:${name}`)
  await set('', '/v', 'URL Protocol', '/d', '')
  await set(String.raw`\shell\open\command`, '/ve', '/d', `${host} ${parameters} "%1"`)
  const script = `$path = [Environment]::GetFolderPath('Programs') + '\\${name}.lnk'
$shortcut = (New-Object -ComObject WScript.Shell).CreateShortcut($path)
$shortcut.TargetPath = '${host}'
$shortcut.Arguments = $env:LOOMDESK_SHORTCUT
$shortcut.Save()`
  const env = { ...process.env, LOOMDESK_SHORTCUT: parameters }
  await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], { env, windowsHide: true })
}

function read(path: string): string | undefined {
  return existsSync(path) ? readFileSync(path, 'utf8') : undefined
}
