/*
 * Connects the terminal channels, the window's events and the end of sessions to one `PtyService`,
 * which holds the open terminals. A spawn settles the folder, the program and its environment
 * before anything is started; later requests only name a terminal by its id.
 */
import { getUserEnvironment } from '@loomdesk/engine-core/sandbox'
import { ptyChannels, terminalScheme } from '@loomdesk/ipc/areas/pty'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { resolvePtyPlatform } from './ptyPlatform.ts'
import { PtyService, type PtyRegistry } from './ptyService.ts'
import { requireFolder, requireProgram } from './requireStart.ts'
import { validateWorkspacePath } from './workspacePath.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log' | 'onEvent'> {
  sessions: Pick<SessionManager, 'access' | 'resolveFolder'>
  registry: PtyRegistry
}

/** Opens shells in the folders of sessions, beside their agents. */
export function openTerminal({ sessions, ...needs }: Needs) {
  const ptyService = new PtyService(needs)
  const channels = serve(ptyChannels, {
    'pty:spawn': ({ sessionId, cwd, ...size }) =>
      // A session that is being deleted gets no more shells.
      sessions.access.read(sessionId, () => {
        const workspace = sessions.resolveFolder(sessionId)
        // Without a folder of its own, a request gets the session's. One that it names is checked
        // against the session's folder first.
        const folder = validateWorkspacePath(workspace, cwd ?? workspace)
        const { env, ...program } = resolvePtyPlatform(process.platform, getUserEnvironment())
        requireFolder(folder)
        // Searched with the environment that the shell will get, including its extended PATH. Both
        // checks come before the spawn, as a pseudo-terminal without folder or program would start
        // and end at once.
        requireProgram(program.command, env)
        return ptyService.spawn(sessionId, env, { ...program, ...size, cwd: folder })
      }),
    'pty:write': ({ ptyId, data }) => ptyService.send(ptyId, 'write', data),
    'pty:resize': ({ ptyId, cols, rows }) => ptyService.send(ptyId, 'resize', cols, rows),
    'pty:ack': ({ ptyId }) => ptyService.send(ptyId, 'proceed'),
    'pty:takeOver'() {
      // Releasing comes first, so that each terminal holds its output back until the new page
      // acknowledges it, and then begins with the last of it.
      ptyService.release()
      return ptyService.listOpen()
    },
    'pty:listRunning': ({ sessionId }) => ptyService.listRunning(sessionId),
    'pty:kill': ({ ptyId }) => ptyService.kill(ptyId),
  })
  needs.onEvent(({ kind }) => {
    // The programs go on without a window. Only `kill`, `close` and `dispose` end them from here.
    if (kind === 'window-closed') ptyService.release()
  })
  return {
    settings: [terminalScheme],
    channels,
    sessionModule: { close: (sessionId: string) => ptyService.killSession(sessionId) },
    dispose: () => ptyService.killAll(),
  }
}
