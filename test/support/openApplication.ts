import type { SystemClipboard } from '@loomdesk/desktop-shell'
import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import type { AskAccountsService } from '../../src/main/account/index.ts'
import type { BrowserDesktop } from '../../src/main/browser/index.ts'
import { LOCAL_DEVICE_ID } from '../../src/main/ipc/index.ts'
import type { ServiceBase } from '../../src/main/service/index.ts'
import type { Service, World } from '../../src/main/world/index.ts'
import { openServices } from '../../src/main/services.ts'

/** Somebody who may do everything in their organization. */
export interface PretendAccount {
  id: string
  ask: AskAccountsService
}

const NOBODY: PretendAccount = { id: 'nobody', ask: async () => ({ ok: false, status: null, code: null }) }

/** A keychain without encryption: to derive a key would take longer than most tests. */
const KEYCHAIN = { isAvailable: () => true, encrypt: (text: string) => Buffer.from(text), decrypt: String }

export interface ApplicationOptions {
  clipboard?: SystemClipboard
  account?: PretendAccount
  /** Without it, there is no built-in browser. */
  browser?: BrowserDesktop
  /** Services beside those of the application, or in the place of one with the same name. */
  openMore?(world: World): Record<string, Service>
}

/** Opens the services of the application as the window finds them, in this process and without their account service. */
export async function openApplication(
  base: ServiceBase,
  { clipboard, browser, account = NOBODY, openMore }: ApplicationOptions = {},
) {
  const opened = Promise.withResolvers<World>()
  const { dispatch, start, disposers } = await openServices({
    base,
    version: '0',
    systemLocale: 'es-MX',
    encryption: KEYCHAIN,
    clipboard,
    browser,
    openExternal: async () => {},
    async openAccount({ gate }) {
      gate.setRole('owner')
      const { id, ask } = account
      return { auth: { ask, status: () => ({ user: { id } }) } }
    },
    openMore(world) {
      opened.resolve(world)
      return openMore?.(world) ?? {}
    },
  })
  start()
  return {
    world: await opened.promise,
    invoke: <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
      dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>,
    async close(): Promise<void> {
      await Promise.all(disposers.map(({ dispose }) => dispose()))
    },
  }
}
