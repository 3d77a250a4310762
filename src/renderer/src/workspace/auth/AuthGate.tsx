/*
 * Decides between a spinner, an error page, the login and the workspace, from the account status
 * and whether reading it failed. Once the workspace shows, notices about the account and about
 * damaged files hang over it. Those from the status live as long as the status reports their
 * reason, while those from the configuration are cleared there when dismissed. They share Notice
 * for the frame and its dismissal, and the ones about damage share DamageReport for their text.
 */
import type { AccountRepair } from '@loomdesk/ipc/areas/auth'
import { CloudOff, DatabaseBackup, X } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { Button, Icon, IconButton, LoomMark, Spinner, Tooltip } from '../../components/ui/index.ts'
import { formatDateTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useAuth } from '../../components/account/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure, useConfigValue } from '../../store/index.ts'
import { gateView } from './authForm.ts'
import { LoginScreen } from './LoginScreen.tsx'

/** Lets people in who are signed in. Nothing inside exists, or asks for anything, before that. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { status, statusError } = useAuth()
  // The children are mounted in the last case alone, so leaving it unmounts them and their state
  // is lost.
  switch (gateView(status, statusError !== null)) {
    case 'loading':
      return (
        <main className="grid h-dvh place-items-center">
          <Spinner size="lg" />
        </main>
      )
    case 'error':
      return <StatusUnavailable />
    case 'login':
      return <LoginScreen />
    case 'workspace':
      return (
        <>
          {children}
          {/* It hangs where toasts do, clear of the composer. */}
          <div className="fixed right-3 top-[calc(52px+env(safe-area-inset-top))] z-30 flex flex-col items-end gap-2">
            {status?.unverified && <UnverifiedNotice lastVerifiedAt={status.lastVerifiedAt} />}
            {status?.repair && <RepairNotice {...status.repair} />}
            <DamagedSettingsNotice setting="support.lostSettings" hint="auth.settingsLostHint" />
            <DamagedSettingsNotice setting="support.restoredSettings" hint="auth.settingsRestoredHint" />
            <DamagedFilesNotice />
          </div>
        </>
      )
  }
}

function StatusUnavailable() {
  const { t } = useTranslation()
  // Retrying asks for the status again through the same hook that AuthGate reads, so a good answer
  // replaces this page without further steps.
  const { statusError, refresh } = useAuth()
  return (
    <main role="alert" className="grid h-dvh place-content-center justify-items-start gap-1 p-6">
      <LoomMark size="lg" className="mb-4 text-muted" />
      <h1 className="text-title font-semibold">{t('auth.statusUnavailable')}</h1>
      <p className="max-w-prose wrap-anywhere text-muted">{statusError}</p>
      <div className="mt-4 flex gap-2">
        <Button onClick={() => void refresh()}>{t('common.retry')}</Button>
        <Button variant="secondary" onClick={() => void tellFailure(invoke('system:quit'), t('auth.quit'))}>
          {t('auth.quit')}
        </Button>
      </div>
    </main>
  )
}

function UnverifiedNotice({ lastVerifiedAt }: { lastVerifiedAt: string | null }) {
  const { t } = useTranslation()
  // Date.parse gives NaN for what it cannot read, and the tooltip then uses a text without a date
  // instead of formatting an invalid time.
  const time = Date.parse(lastVerifiedAt ?? '')
  return (
    <Notice>
      <Tooltip
        content={
          Number.isNaN(time) ? t('auth.unverifiedNoDate') : t('auth.unverifiedSince', { date: formatDateTime(time) })
        }
      >
        <span className="flex items-center gap-2">
          <Icon icon={CloudOff} className="text-warning" />
          {t('auth.unverified')}
        </span>
      </Tooltip>
    </Notice>
  )
}

/**
 * A null restoredFrom means that there was no earlier copy to name, so the text speaks of a fresh
 * start. Both texts tell the path where the damaged data was kept.
 */
function RepairNotice({ preservedPath, restoredFrom }: AccountRepair) {
  const { t } = useTranslation()
  return (
    <Notice>
      <DamageReport title={t('auth.repaired')}>
        {restoredFrom === null
          ? t('auth.repairedAnew', { path: preservedPath })
          : t('auth.repairedFrom', { date: formatDateTime(Date.parse(restoredFrom)), path: preservedPath })}
      </DamageReport>
    </Notice>
  )
}

/**
 * The types do not tie the two together, so the caller has to pair them: lostSettings with the
 * lost hint, restoredSettings with the restored one.
 */
interface DamagedSettings {
  setting: 'support.lostSettings' | 'support.restoredSettings'
  hint: 'auth.settingsLostHint' | 'auth.settingsRestoredHint'
}

/** Says that a setting was damaged, again at each start until somebody dismisses it. */
function DamagedSettingsNotice({ setting, hint }: DamagedSettings) {
  const { t } = useTranslation()
  // The setting holds the path to tell of, and undefined means there is nothing to say. Dismissing
  // writes undefined, which also makes this component draw nothing.
  const [path, setPath] = useConfigValue(setting)
  if (path === undefined) return null
  return (
    <Notice onDismiss={() => setPath(undefined)}>
      <DamageReport title={t('auth.settingsDamaged')}>{t(hint, { path })}</DamageReport>
    </Notice>
  )
}

function DamagedFilesNotice() {
  const { t } = useTranslation()
  // The list defaults to empty, and dismissing stores an empty list again, so one check covers
  // both.
  const [paths, setPaths] = useConfigValue('support.damagedFiles', [])
  if (paths.length === 0) return null
  // The paths are joined by line breaks, which whitespace-pre-wrap keeps, so each starts on its
  // own line. A long list scrolls within its height limit.
  return (
    <Notice onDismiss={() => setPaths([])}>
      <DamageReport title={t('auth.filesDamaged', { count: paths.length })}>
        {t('auth.filesKept', { count: paths.length })}
        <span className="mt-1 block max-h-24 overflow-y-auto whitespace-pre-wrap text-muted">{paths.join('\n')}</span>
      </DamageReport>
    </Notice>
  )
}

/**
 * The children land inside a paragraph element, so pass text or inline elements; the list of paths
 * is a span styled as a block for that reason.
 */
function DamageReport({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="max-w-80 py-1.5">
      <p className="flex items-center gap-2">
        <Icon icon={DatabaseBackup} className="text-warning" />
        {title}
      </p>
      <p className="mt-1 wrap-anywhere">{children}</p>
    </div>
  )
}

/** Stays away once dismissed, until its reason comes anew. */
function Notice({ onDismiss, children }: { onDismiss?(): void; children: ReactNode }) {
  const { t } = useTranslation()
  // This lives with the mounted notice. When the reason goes, the parent unmounts it, and a later
  // reason starts with a visible one: unverified turning false and then true shows the notice
  // again.
  const [isDismissed, setDismissed] = useState(false)
  if (isDismissed) return null
  const dismiss = () => {
    // Hiding does not depend on onDismiss. The notices for an unverified or repaired account pass
    // none, so their dismissal is remembered here and nowhere else.
    setDismissed(true)
    onDismiss?.()
  }
  // An output element has the status role, so screen readers can announce the notice without
  // moving the focus.
  return (
    <output className="flex items-center gap-2 rounded-block border border-border bg-raised py-1 pr-1 pl-3 text-secondary shadow-float">
      {children}
      <IconButton icon={X} size="sm" label={t('common.dismiss')} onClick={dismiss} />
    </output>
  )
}
