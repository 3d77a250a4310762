/*
 * Shows a notice while hooks of a project wait for approval and the person has not put them off. A
 * reading supplies the hooks, and storage supplies the keys dismissed earlier. The main button
 * opens the dialog with the waiting hooks; declining there and the X both store their keys, which
 * hides the notice.
 */
import type { HookSource } from '@loomdesk/ipc/areas/hook'
import { X } from 'lucide-react'
import { useState } from 'react'
import { useWorkbench, type ComposerPlace } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { readStoredJson, useStore, writeStorage } from '../../store/index.ts'
import { useSession } from '../sessions/index.ts'
import { Button, IconButton, NoticeLine } from '../ui/index.ts'
import { readHooks } from './hookReading.ts'
import { HooksDialog } from './HooksDialog.tsx'

/** Says that the project's hooks wait for the person, until they have seen it. */
export function HooksLine(place: ComposerPlace) {
  const { sessionId, folder } = place
  // The key remounts the line for another session or folder; without it, the reading kept in state
  // would still belong to the former place.
  return <PlaceLine key={`${sessionId} ${folder}`} {...place} />
}

function PlaceLine({ sessionId, folder }: ComposerPlace) {
  const { t } = useTranslation()
  const { openDialog } = useWorkbench()
  const place = { sessionId, folder }
  const [reading] = useState(() => readHooks(place))
  const { value: hooks = [] } = useStore(reading)
  const project = useSession(sessionId ?? '')?.projectPath ?? folder
  const [dismissed, setDismissed] = useState(readDismissed)
  // The checksum is part of the key, so a hook whose content has changed is announced again after
  // a dismissal.
  const keyOf = ({ name, sha256 }: HookSource) => `${sha256} ${name} ${project}`
  const waiting = hooks.filter(({ waits }) => waits)
  // `every` is true for an empty list, so this also covers loading and a project where nothing
  // waits.
  if (waiting.every((hook) => dismissed.includes(keyOf(hook)))) return null
  const dismiss = () => {
    // Storage is read afresh, as another line may have written since this one mounted. The oldest
    // keys go first: 499 stored and 2 new ones drop one.
    const next = [...new Set([...readDismissed(), ...waiting.map(keyOf)])].slice(-MAX_DISMISSED)
    writeStorage(DISMISSED_KEY, JSON.stringify(next))
    setDismissed(next)
  }
  return (
    <NoticeLine
      action={
        <>
          <Button
            size="sm"
            variant="secondary"
            onClick={() => openDialog(HooksDialog, { place, hooks: waiting, onDecline: dismiss })}
          >
            {t('hooks.look', { count: waiting.length })}
          </Button>
          <IconButton icon={X} size="sm" label={t('hooks.dismiss')} onClick={dismiss} />
        </>
      }
    >
      <span className="whitespace-normal">{t('hooks.waiting', { count: waiting.length })}</span>
    </NoticeLine>
  )
}

const DISMISSED_KEY = 'loomdesk.dismissed-hooks'
const MAX_DISMISSED = 500

function readDismissed(): string[] {
  const stored = readStoredJson(DISMISSED_KEY)
  return Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []
}
