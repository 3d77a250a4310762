// Runs in the window before the page's own scripts. Types are all it imports: whatever else it took from the contracts
// would bring every schema along and hold the page up.

import type { GATEWAY_PROTOCOL_VERSION } from '@loomdesk/ipc'
import type { LoomDesk } from './loomDesk.ts'

/** The desktop shell puts this object in the scope of this script and of no other. */
declare const shell: Pick<LoomDesk, 'invoke' | 'onEvent' | 'onPicture' | 'platform'> & {
  readonly zoom: number
  getFilePath(file: File): Promise<string>
  /** Defines one frozen global object for the page. */
  expose(name: string, value: LoomDesk): void
}

shell.expose('loomDesk', {
  invoke: (channel, argument) => shell.invoke(channel, argument),
  onEvent: (listener) => shell.onEvent(listener),
  onPicture: (listener) => shell.onPicture(listener),
  getDroppedFilePath: async (file) => (await shell.getFilePath(file).catch(() => '')) || undefined,
  platform: shell.platform,
  protocolVersion: 3 satisfies typeof GATEWAY_PROTOCOL_VERSION,
  uiZoom: shell.zoom,
})
