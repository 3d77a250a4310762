/*
 * Shows a warning box that explains how a server gets permission for a model, with a command to
 * copy and a way out towards uploading a file instead. The command is derived from the server's
 * address on each render and nothing here runs it: the person has to do that. The button at the
 * end only calls onGoToUpload, so the parent decides where it leads.
 */
import { KeyRound } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Icon, useCopying } from '../ui/index.ts'
import { publicKeyCommand } from './publicKeyCommand.ts'

interface PermissionHelpProps {
  /** Where the server is managed. */
  baseUrl: string
  onGoToUpload(): void
}

/** How a server gets models that a registry gives only to those whom it knows. */
export function PermissionHelp({ baseUrl, onGoToUpload }: PermissionHelpProps) {
  const { t } = useTranslation()
  const command = publicKeyCommand(baseUrl)
  // The callback returns the same string that the code element shows, so the two cannot drift
  // apart when baseUrl changes. isCopied only switches the button's label.
  const { isCopied, copy } = useCopying(() => command)
  return (
    <div className="flex gap-2 rounded-block border border-warning/50 bg-surface px-3 py-2.5">
      <Icon icon={KeyRound} className="mt-0.5 text-warning" />
      <div className="flex min-w-0 flex-1 flex-col gap-2 text-pretty">
        <p className="font-medium">{t('ollama.permissionTitle')}</p>
        <p>{t('ollama.permissionExplain')}</p>
        <div className="flex flex-wrap items-center gap-2">
          <code className="min-w-0 rounded-control bg-sunken px-2 py-1 font-mono wrap-anywhere select-all">
            {command}
          </code>
          <Button size="sm" variant="secondary" onClick={copy}>
            {t(isCopied ? 'common.copied' : 'common.copy')}
          </Button>
        </div>
        <p>{t('ollama.permissionWhere')}</p>
        <p>
          {t('ollama.permissionGated')}{' '}
          <button
            type="button"
            className="focus-ring rounded-control text-accent underline pointer-coarse:min-h-11"
            onClick={onGoToUpload}
          >
            {t('ollama.permissionGoUpload')}
          </button>
        </p>
      </div>
    </div>
  )
}
