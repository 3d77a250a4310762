import { onEvent } from '../../ipc/index.ts'
import { joinStops, onReturn } from '../../store/index.ts'

/** The pause between an event and the call, since an agent often changes several files at once. */
const WAIT_MS = 250

/** Calls back when something may have changed in the session's folder. Answers a function that ends it. */
export function followFolder(followedId: string, onChange: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const changeSoon = () => {
    timer ??= setTimeout(() => {
      timer = undefined
      onChange()
    }, WAIT_MS)
  }
  const stop = joinStops([
    onEvent(({ kind, sessionId }) => {
      const isChange = kind === 'files-changed' || kind === 'git-changed' || kind === 'session-turn'
      if (sessionId === followedId && isChange) changeSoon()
    }),
    onReturn(changeSoon),
  ])
  return () => {
    clearTimeout(timer)
    stop()
  }
}
