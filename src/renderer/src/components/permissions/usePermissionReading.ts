import { useState } from 'react'
import { onEvent } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'

/** Reads what agents may do, and again with each change of it. `read` is that of the first picture. */
export function usePermissionReading<Value>(read: () => Promise<Value>) {
  const [reading] = useState(() => new SharedReading<Value>({ read, follow: followPermissions }))
  return useStore(reading)
}

const otherChanges = new Set(['approval-resolved', 'confirmation-changed', 'session-allowance-revoked'])

function followPermissions(onChange: () => void): () => void {
  return onEvent((event) => {
    const isSetting =
      event.kind === 'config-changed' && event.payload.keys.some((key) => key.startsWith('permissions.'))
    if (isSetting || otherChanges.has(event.kind)) onChange()
  })
}
