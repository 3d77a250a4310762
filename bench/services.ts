/*
 * Runs the application's main services in this process and gives benches a typed `invoke`, the
 * event subscription and a `close`. `openApplication` builds on `openWithoutWindow`: it prepares
 * folders and a configuration that points to the given model server, then adds helpers for
 * sessions and turns. The caller owns the result and has to close it before it deletes the folder.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import { LOCAL_DEVICE_ID } from '../src/main/ipc/index.ts'
import { openBase } from '../src/main/service/index.ts'
import { openServices } from '../src/main/services.ts'
import { OFFLINE } from '../test/support/offline.ts'
import { silentLog } from './silentLog.ts'

/** The application without its window, on data that are there already. */
export async function openWithoutWindow({ dataDir, homeDir }: { dataDir: string; homeDir: string }) {
  const base = openBase({ dataDir, homeDir, host: 'desktop', log: silentLog })
  const { dispatch, disposers } = await openServices({
    base,
    version: '0',
    systemLocale: 'en-US',
    openExternal: async () => {},
  })
  // The rest tuple ties the input to the channel, so a channel without input is called with its
  // name alone. Calls carry the local device's id.
  const invoke = <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
    dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
  return {
    invoke,
    onEvent: base.onEvent,
    async close(): Promise<void> {
      // One at a time, in the order in which `openServices` listed them.
      for (const { dispose } of disposers) await dispose()
    },
  }
}

/** The same with data of its own in the folder's `data`, and the person's own files in `home`. */
export async function openApplication(folder: string, modelServer: string) {
  const [dataDir, homeDir, project] = [join(folder, 'data'), join(folder, 'home', '.tarvo'), join(folder, 'project')]
  for (const path of [dataDir, homeDir, project]) mkdirSync(path, { recursive: true })
  const provider = { id: 'a', type: 'openai-compatible', name: 'A', baseUrl: modelServer, models: ['pretend-large'] }
  // Written before the services open, so that they start with this provider and the offline
  // settings.
  writeFileSync(join(dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, providers: [provider] }))
  const application = await openWithoutWindow({ dataDir, homeDir })
  const { invoke, onEvent } = application
  return {
    ...application,
    async createSession(): Promise<string> {
      return (await invoke('session:create', { projectPath: project, environmentId: 'local' })).id
    },
    /** Sends a message, and ends with its turn. */
    async ask(sessionId: string, text = 'Hello'): Promise<void> {
      const ended = Promise.withResolvers<void>()
      // Listening begins before the message is sent, or a very short turn could end unheard and
      // the wait would never finish. The event's session is not compared, so turns asked for here
      // must not overlap.
      const leave = onEvent(({ kind }) => kind === 'session-turn' && ended.resolve())
      await invoke('session:send', { sessionId, text })
      await ended.promise
      leave()
    },
  }
}
