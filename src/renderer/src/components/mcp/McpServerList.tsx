/*
 * Lists the configured servers with their state and offers to open, add, sign in to or revoke
 * them. Servers and statuses come from the owner and are joined by name, so a server without a
 * status simply shows no problem. Signing in and revoking are calls that end with the owner
 * reading the statuses again, which is what makes the buttons change. Their progress and outcome
 * share a single note below the list.
 */
import type { McpServerEntry, McpServerProblem, McpServerStatus } from '@loomdesk/ipc/areas/mcp'
import type { TFunction } from 'i18next'
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, translateMessage } from '../../ipc/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { OpenRow } from '../ui/OpenRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, Icon } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'

interface McpServerListProps {
  servers: readonly McpServerEntry[]
  statuses: readonly McpServerStatus[]
  file?: string
  /**
   * Reads the statuses again. It is awaited, so it should settle once they are there.
   */
  onChange(): Promise<void>
  /** Without a server, for a new one. */
  onOpen(server?: McpServerEntry): void
}

export function McpServerList({ servers, statuses, file, onChange, onOpen }: McpServerListProps) {
  const { t } = useTranslation()
  const [note, setNote] = useState<string>()
  // The note comes last, after the statuses have been read again, so it does not claim success
  // while the old button is still shown. When a step fails, the rest is skipped and the row's
  // handler tells the person.
  const revoke = async (serverName: string) => {
    await invoke('mcp:oauthRevoke', { serverName })
    await onChange()
    setNote(t('mcp.revoked'))
  }
  // There are two ways not to succeed. A refusal comes back as a normal answer, and its message
  // stays as the note; a failed call is thrown on, after the note that sign-in is under way has
  // been taken away.
  const signIn = async (serverName: string) => {
    setNote(t('mcp.signingIn'))
    try {
      const { authorized, message } = await invoke('mcp:oauthAuthorize', { serverName })
      setNote(authorized ? undefined : translateMessage(message))
    } catch (error) {
      setNote(undefined)
      throw error
    }
    // Reached after a refusal too, since the status may differ either way, but not after a failed
    // call.
    await onChange()
  }
  return (
    <>
      <SectionCard title={t('mcp.title')}>
        {servers.length === 0 && <p className="text-muted">{t('mcp.none')}</p>}
        {servers.map((server) => (
          <ServerRow
            key={server.name}
            server={server}
            status={statuses.find(({ serverName }) => serverName === server.name)}
            onOpen={() => onOpen(server)}
            onSignIn={() => tellFailure(signIn(server.name), t('mcp.notSignedIn'))}
            onRevoke={() => tellFailure(revoke(server.name), t('mcp.notRevoked'))}
          />
        ))}
      </SectionCard>
      <div className="flex flex-wrap items-center gap-3">
        <Button onClick={() => onOpen()}>
          <Icon icon={Plus} />
          {t('mcp.add')}
        </Button>
        {note !== undefined && <output>{note}</output>}
      </div>
      {file !== undefined && <p className="text-secondary break-words text-muted">{t('mcp.file', { file })}</p>}
    </>
  )
}

interface ServerRowProps {
  server: McpServerEntry
  status?: McpServerStatus
  onOpen(): void
  onSignIn(): void
  onRevoke(): void
}

function ServerRow({ server, status, onOpen, onSignIn, onRevoke }: ServerRowProps) {
  const { t } = useTranslation()
  const { name, disabled } = server
  // A disabled server shows that it is off instead of its problem, and so gets no sign-in button.
  // Revoking reads the status directly and stays possible for it.
  const problem = disabled ? undefined : status?.problem
  return (
    <div>
      <OpenRow
        name={name}
        onOpen={onOpen}
        actions={
          <>
            {disabled && <span className="text-muted">{t('mcp.off')}</span>}
            {problem?.kind === 'sign-in' && (
              <Button size="sm" className="relative" onClick={onSignIn}>
                {t('mcp.signIn')}
              </Button>
            )}
            {status?.oauthConfigured && (
              <Button variant="secondary" size="sm" className="relative" onClick={onRevoke}>
                {t('mcp.revoke')}
              </Button>
            )}
          </>
        }
      >
        <span className="block truncate text-secondary text-muted">
          {server.transport === 'stdio' ? [server.command, ...server.args].join(' ') : server.url}
        </span>
        {problem && <span className="line-clamp-2 text-secondary text-warning">{describeProblem(t, problem)}</span>}
      </OpenRow>
    </div>
  )
}

/**
 * Kinds other than failed have a text of their own, and the problem itself supplies the values: a
 * not-found problem with the program uvx can name uvx. A failed one carries a message from
 * elsewhere, which is translated first.
 */
function describeProblem(t: TFunction, problem: McpServerProblem): string {
  if (problem.kind !== 'failed') return t(`mcp.problem.${problem.kind}`, problem)
  return t('mcp.problem.failed', { message: translateEngineText(problem.message) })
}
