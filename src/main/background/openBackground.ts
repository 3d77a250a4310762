import type { LoginItem } from '@loomdesk/desktop-shell'
import { backgroundChannels, backgroundPrefs, trayNoticeSeen } from '@loomdesk/ipc/areas/background'
import type { BackgroundPrefs, SessionLink } from '@loomdesk/ipc/areas/background'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'

/** What only an application with a window has. */
export interface BackgroundDesktop {
  loginItem: LoginItem
  /** The program that a login starts, with its arguments. */
  startCommand: readonly string[]
  takeSessionLink(): SessionLink | undefined
  /** Asks the person first, if agents work. */
  requestQuit(): Promise<void>
}

interface Needs extends Pick<ServiceBase, 'config'> {
  desktop: BackgroundDesktop | undefined
}

/** Lets people choose whether the application goes on without its window, and whether it starts when they log in. */
export function openBackground({ config, desktop }: Needs) {
  const requireDesktop = () => {
    if (!desktop) throw new Error('This application has no window.')
    return desktop
  }
  const readPrefs = async (): Promise<BackgroundPrefs> => {
    const prefs = config.get(backgroundPrefs)
    const openAtLogin = await requireDesktop().loginItem.isOn()
    if (openAtLogin === prefs.openAtLogin) return prefs
    await config.set(backgroundPrefs, { ...prefs, openAtLogin })
    return { ...prefs, openAtLogin }
  }
  return {
    settings: [backgroundPrefs, trayNoticeSeen],
    channels: serve(backgroundChannels, {
      'system:backgroundPrefs': readPrefs,
      async 'system:setBackgroundPrefs'(prefs) {
        const { loginItem, startCommand } = requireDesktop()
        await config.set(backgroundPrefs, prefs)
        if (prefs.openAtLogin !== (await loginItem.isOn())) {
          await loginItem.set(prefs.openAtLogin ? startCommand : undefined)
        }
        return readPrefs()
      },
      'system:takeSessionLink': () => requireDesktop().takeSessionLink() ?? null,
      'system:quit': () => requireDesktop().requestQuit(),
    }),
  }
}
