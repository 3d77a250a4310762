/*
 * Shows one entry in the list, with buttons to let agents use it, to reveal its secret and to copy
 * it. Revealing and copying go through `askAsOwner`, which may first ask who the person is and
 * gives undefined when they decline. A revealed value is held only in this row's state and
 * disappears when the row unmounts. All three actions report their failures through `run`.
 */
import type { ListedVaultEntry } from '@loomdesk/ipc/areas/vault'
import { Bot, BotOff, Copy, Eye, EyeOff } from 'lucide-react'
import { useState } from 'react'
import { formatAge } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { OpenRow } from '../ui/OpenRow.tsx'
import { IconButton } from '../ui/index.ts'
import type { useOwner } from './useOwner.tsx'
import { changeVault } from './vault.ts'

/**
 * The type of `askAsOwner` is taken from the hook, so the two cannot drift apart.
 */
interface SecretRowProps extends Pick<ReturnType<typeof useOwner>, 'askAsOwner'> {
  entry: ListedVaultEntry
  isFocusedFirst: boolean
  onOpen(): void
  /** Called when the person begins and ends to drag it. */
  onDrag?: ((isDragged: boolean) => void) | undefined
}

export function SecretRow({ entry, isFocusedFirst, askAsOwner, onOpen, onDrag }: SecretRowProps) {
  const { t } = useTranslation()
  const { id, name, username, origin, agentAllowed, lastUsedAt, replacedAt } = entry
  // Kept with the newest replacement time at the moment of revealing. If that was t1 and the entry
  // now starts with t2, the two differ and the value is hidden. With nothing revealed and nothing
  // ever replaced, both sides are undefined and equal, but the value is undefined as well.
  const [revealed, setRevealed] = useState<{ value: string; replacedAt: string | undefined }>()
  // Hides the value again when an agent has replaced the secret since.
  const value = revealed?.replacedAt === replacedAt[0] ? revealed?.value : undefined
  const facts = [
    username,
    // Nearly all addresses begin with https://, and there is little room.
    origin?.replace('https://', ''),
    lastUsedAt && t('vault.usedByAgents', { time: formatAge(Date.parse(lastUsedAt)) }),
  ].filter(Boolean)

  // The answer used here is the number of seconds until the clipboard is cleared, not the secret
  // itself.
  const copy = async () => {
    const copied = await askAsOwner(() => invoke('vault:copy', { id }))
    if (copied) pushToast({ title: t('vault.entryPasswordCopied', { count: copied.clearsInSeconds }) })
  }
  const reveal = async () => {
    const answer = await askAsOwner(() => invoke('vault:reveal', { id }))
    // `replacedAt` is the one from the render in which the button was clicked. If the secret is
    // replaced while the owner question is open, the times differ and the value stays hidden until
    // it is revealed again.
    if (answer) setRevealed({ value: answer.value, replacedAt: replacedAt[0] })
  }
  // Sends the wanted state and not a command to toggle, so sending it twice gives the same result.
  const letAgents = (allowed: boolean) => changeVault(invoke('vault:setAgentAccess', { ids: [id], allowed }))
  const run = (work: Promise<unknown>) => void tellFailure(work, t('vault.failed'))
  return (
    <div draggable={onDrag !== undefined} onDragStart={() => onDrag?.(true)} onDragEnd={() => onDrag?.(false)}>
      <OpenRow
        name={name}
        onOpen={onOpen}
        isFocusedFirst={isFocusedFirst}
        actions={
          <>
            <IconButton
              icon={agentAllowed ? Bot : BotOff}
              label={t('vault.agentsMay', { name })}
              aria-pressed={agentAllowed}
              className={agentAllowed ? 'relative text-accent' : 'relative text-subtle'}
              onClick={() => run(letAgents(!agentAllowed))}
            />
            <IconButton
              icon={value === undefined ? Eye : EyeOff}
              label={t(value === undefined ? 'vault.reveal' : 'vault.hide', { name })}
              className="relative"
              onClick={() => (value === undefined ? run(reveal()) : setRevealed(undefined))}
            />
            <IconButton
              icon={Copy}
              label={t('vault.copy', { name })}
              className="relative"
              onClick={() => run(copy())}
            />
          </>
        }
      >
        {facts.length > 0 && <span className="block truncate text-secondary text-muted">{facts.join(' · ')}</span>}
      </OpenRow>
      {value !== undefined && (
        <pre className="mt-3 max-h-60 overflow-auto rounded-control bg-sunken p-2 font-mono text-code break-all whitespace-pre-wrap select-text">
          {value}
        </pre>
      )}
    </div>
  )
}
