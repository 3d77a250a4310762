// Runs in the window before the page's own scripts. Types are all it imports: whatever else it took from the contracts
// would bring every schema along and hold the page up.

import type { ChannelAnswer, ChannelArguments, ChannelName, GATEWAY_PROTOCOL_VERSION } from '@loomdesk/ipc'
import type { LoomDesk } from './loomDesk.ts'

/** The desktop shell puts this object in the scope of this script and of no other. */
declare const shell: Pick<LoomDesk, 'invoke' | 'keepStored' | 'onEvent' | 'onPicture' | 'platform'> & {
  invokeAhead(channel: string, argument?: unknown): Promise<unknown>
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
  keepStored: (key) => shell.keepStored(key),
  platform: shell.platform,
  protocolVersion: 3 satisfies typeof GATEWAY_PROTOCOL_VERSION,
  uiZoom: shell.zoom,
})

// The page begins with these very calls. There is time to answer them while its scripts load.
async function callAhead(): Promise<void> {
  const settings = Promise.all([ahead('config:get', { key: 'language' }), ahead('config:get', { key: 'ui.zoom' })])
  const { signedIn } = await ahead('auth:status')
  await settings
  if (!signedIn) return
  await Promise.all([
    ahead('session:list', { includeArchived: true }),
    ahead('folder:list'),
    callAheadForProjects(),
    ahead('provider:allModelOptions'),
    ahead('config:get', { key: 'workspace.keybindings' }),
    ahead('config:get', { key: 'sidebar.sections' }),
    ahead('config:get', { key: 'sidebar.groupOrder' }),
    ahead('config:get', { key: 'sidebar.folderProperties' }),
    ahead('config:get', { key: 'sidebar.projectProperties' }),
    ahead('config:get', { key: 'support.lostSettings' }),
    ahead('config:get', { key: 'support.restoredSettings' }),
    ahead('config:get', { key: 'support.damagedFiles' }),
  ])
}

async function callAheadForProjects(): Promise<void> {
  const organization = await ahead('team:activeOrganization')
  if (!organization.ok || !organization.activeOrganizationId) return
  await ahead('project:list', { organizationId: organization.activeOrganizationId })
}

const ahead = <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
  shell.invokeAhead(channel, input) as Promise<ChannelAnswer<C>>

// The page then calls itself, and tells of what fails.
callAhead().catch(() => {})
