import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { DesktopShell, WindowOptions } from '@loomdesk/desktop-shell'

interface AppIconNeeds {
  shell: Pick<DesktopShell, 'packaged' | 'resourcesDir'>
  /** The folder of the project's sources. A packaged application has the icon among its resources. */
  projectRoot: string
  log: { warn(context: object, message: string): void }
}

/** The options that give a window its icon. Without the file it has the shell's. */
export function withIcon(needs: AppIconNeeds): Pick<WindowOptions, 'icon'> {
  const icon = resolveAppIconPath(needs)
  return icon === undefined ? {} : { icon }
}

/** Nothing when the file is missing. */
export function resolveAppIconPath({ shell, projectRoot, log }: AppIconNeeds): string | undefined {
  const path = shell.packaged ? join(shell.resourcesDir, 'icon.png') : join(projectRoot, 'logo', 'icon.png')
  if (existsSync(path)) return path
  log.warn({ path }, "App icon not found; the About panel and the Dock icon fall back to the shell's defaults")
  return undefined
}
