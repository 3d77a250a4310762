import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { localAccount } from '../src/renderer/src/components/account/account.fixture.ts'
import { snapshotOf } from '../src/renderer/src/components/sessions/sessions.fixture.ts'
import { bridge } from '../test/support/bridge.ts'

/** Lets the stand-in for the main process know these sessions, and no more than the page needs to show them. */
export function answerWith(sessions: SessionSummary[]): void {
  bridge.answer({
    'auth:status': localAccount,
    'config:get': undefined,
    'session:list': sessions,
    'folder:list': {
      folders: [...new Set(sessions.map(({ projectPath }) => projectPath))].map((path) => ({
        path,
        name: path.slice(1),
        diskEmpty: false,
      })),
    },
    'provider:allModelOptions': [],
    'session:snapshot': ({ sessionId }) => snapshotOf(sessions.find(({ id }) => id === sessionId)!),
  })
}
