import { invoke } from '../../ipc/index.ts'

/** What can be done to a session wherever it is shown. The list follows by itself; a failure rejects. */
export const sessionActions = {
  rename: (sessionId: string, title: string) => invoke('session:rename', { sessionId, title }),
  setArchived: (sessionId: string, archived: boolean) => invoke('session:archive', { sessionId, archived }),
}
