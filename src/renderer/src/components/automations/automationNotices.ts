import { onEvent } from '../../ipc/index.ts'
import { pushToast } from '../../store/index.ts'

/** Nobody has asked for it right now, so they may look at something else. */
const NOTICE_MS = 60_000

/** What automations are there to tell people. */
onEvent(({ kind, payload }) => {
  if (kind !== 'automation-notice') return
  pushToast({ title: payload.title, description: payload.body, durationMs: NOTICE_MS })
})
