import { onEvent } from '../../ipc/index.ts'
import { pushToast } from '../../store/index.ts'

/** A notice stays this long, since people did not ask for it and may look at something else. */
const NOTICE_MS = 60_000

/** What automations are there to tell people. */
onEvent(({ kind, payload }) => {
  if (kind !== 'automation-notice') return
  pushToast({ title: payload.title, description: payload.body, durationMs: NOTICE_MS })
})
