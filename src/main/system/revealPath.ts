import { execFile } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'

/** Shows a file or folder in the system's file manager. It opens none. */
export async function revealPath(path: string): Promise<void> {
  const shown = resolve(path)
  await stat(shown)
  if (process.platform === 'darwin') await run('open', ['-R', shown])
  else if (process.platform === 'win32') {
    // It reads its command line in a way of its own, and its exit code means nothing.
    await run('explorer.exe', [`/select,"${shown}"`]).catch((error: { code?: unknown }) => {
      if (typeof error.code !== 'number') throw error
    })
  } else {
    await run('dbus-send', [...showItems, `array:string:${toAddress(shown)}`, 'string:']).catch(() =>
      run('xdg-open', [dirname(shown)]),
    )
  }
}

const showItems = [
  '--session',
  '--print-reply',
  '--dest=org.freedesktop.FileManager1',
  '/org/freedesktop/FileManager1',
  'org.freedesktop.FileManager1.ShowItems',
]

/** Writes an address without commas, which would end the item. */
function toAddress(path: string): string {
  return pathToFileURL(path).href.replaceAll(',', '%2C')
}

async function run(program: string, parameters: readonly string[]): Promise<void> {
  await promisify(execFile)(program, parameters, { timeout: 10_000, windowsVerbatimArguments: true })
}
