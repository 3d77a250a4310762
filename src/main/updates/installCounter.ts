import { getReleasePlatform } from '@loomdesk/desktop-shell/installation'
import type { AskAccountsService } from '../account/index.ts'

interface Needs {
  /** Sends nothing while nobody is signed in. */
  ask: AskAccountsService
  platform?: string
}

/** Tells the account service which version a machine has got. A failure never disturbs the update. */
export function createInstallCounter({ ask, platform = getReleasePlatform() }: Needs) {
  return {
    async countUpdate(version: string): Promise<void> {
      await ask('POST', '/instalaciones/actualizacion', { platform, version }).catch(() => {})
    },
  }
}
