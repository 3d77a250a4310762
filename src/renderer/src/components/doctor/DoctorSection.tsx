/*
 * Renders the checks of `doctorChecks` in two groups: those in state `error` stand on top, the
 * others behind a button that unfolds them. A row of either group may carry an action, which
 * `Cure` turns into a text, a view of the settings, a web page or a write of safe mode. The switch
 * for safe mode is placed below, whatever the checks say.
 */
import type { DoctorAction, DoctorCheck } from '@loomdesk/ipc/areas/system'
import { useState } from 'react'
import { useWorkbench } from '../../contributions/workbench.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, translateMessage } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, InlineError, Skeleton, StatusMark, useAttempt } from '../ui/index.ts'
import { doctorChecks, setSafeMode } from './doctorReadings.ts'
import { SafeModeSwitch } from './SafeModeSwitch.tsx'

/** Says what keeps the application from working, and leads to the cure. */
export function DoctorSection() {
  const { t } = useTranslation()
  // The value and the error are looked at separately, so checks that are there stay visible
  // beneath an error. The skeleton shows only while there is neither.
  const { value: checks, error } = useStore(doctorChecks)
  const [isOpen, setOpen] = useState(false)
  // Only `error` counts as wrong. A check that is `unsupported`, such as Git LFS where it is
  // absent, goes to the others and does not keep the heading from saying that everything is in
  // order.
  const wrong = checks?.filter(({ state }) => state === 'error') ?? []
  const others = checks?.filter(({ state }) => state !== 'error') ?? []
  return (
    <SectionCard title={t('doctor.title')}>
      {error !== null && <InlineError onRetry={doctorChecks.reload}>{error}</InlineError>}
      {!checks && error === null && <Skeleton className="my-3 w-2/3" />}
      {wrong.map((check) => (
        <Problem key={check.id} {...check} />
      ))}
      {checks && (
        <div>
          <DisclosureButton isOpen={isOpen} onClick={() => setOpen(!isOpen)}>
            {wrong.length === 0 ? t('doctor.allFine') : t('doctor.restFine')}
          </DisclosureButton>
          {isOpen && (
            <ul className="flex flex-col gap-1 pt-1 pl-6">
              {others.map((check) => (
                <FineCheck key={check.id} {...check} />
              ))}
            </ul>
          )}
        </div>
      )}
      <SafeModeSwitch />
    </SectionCard>
  )
}

/**
 * The id becomes part of a text key, so a new check needs its words under `doctor.checks`. The
 * detail may contain a marker such as `⟦i18n:git.notInstalled⟧`, which `translateMessage` replaces
 * with words.
 */
function Problem({ id, detail, action }: DoctorCheck) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <div className="flex min-w-0 grow basis-60 items-start gap-2">
        <StatusMark tone="error" label={t('doctor.wrong')} className="mt-0.5" />
        <div className="min-w-0">
          <div className="font-medium">{t(`doctor.checks.${id}`)}</div>
          <div className="text-secondary text-pretty wrap-anywhere text-muted">{translateMessage(detail)}</div>
        </div>
      </div>
      {action && <Cure action={action} />}
    </div>
  )
}

/**
 * Any state but `ok` is drawn as absent here, since errors were sorted out before. Such a check
 * can still have a cure.
 */
function FineCheck({ id, state, detail, action }: DoctorCheck) {
  const { t } = useTranslation()
  return (
    <li className="flex flex-wrap items-center gap-x-2 gap-y-1">
      <StatusMark
        tone={state === 'ok' ? 'success' : 'neutral'}
        label={t(state === 'ok' ? 'doctor.fine' : 'doctor.absent')}
      />
      {t(`doctor.checks.${id}`)}
      <span className="min-w-0 grow text-secondary wrap-anywhere text-muted">{translateMessage(detail)}</span>
      {action && <Cure action={action} />}
    </li>
  )
}

/**
 * An action belongs in this table or the next, or is handled by name in `Cure`. What is in none of
 * these places ends in the last branch of `apply`, which turns safe mode off.
 */
const ACTION_SECTIONS = {
  openAccountSettings: 'account',
  openProviderSettings: 'providers',
  openMcpSettings: 'mcp',
} as const

const ACTION_URLS = {
  installGit: 'https://git-scm.com/downloads',
  installGitLfs: 'https://git-lfs.com',
} as const

/** A button that solves the problem, or a text that says how to. */
function Cure({ action }: { action: DoctorAction }) {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  const { isBusy, error, attempt } = useAttempt()
  const label = t(`doctor.cures.${action}`)
  // These two cannot be solved by a click, so their label is the instruction itself. The return
  // comes after the hooks, which have to run in the same order at every render.
  if (action === 'repairToolCatalog' || action === 'checkLoopbackPolicy') {
    return <p className="basis-full pl-6 text-secondary text-pretty">{label}</p>
  }
  const apply = async () => {
    // `in` does not narrow the action to a key of the table, hence the casts.
    if (action in ACTION_SECTIONS)
      openView('settings', { section: ACTION_SECTIONS[action as keyof typeof ACTION_SECTIONS] })
    else if (action in ACTION_URLS)
      await invoke('system:openExternal', { url: ACTION_URLS[action as keyof typeof ACTION_URLS] })
    else await setSafeMode({ enabled: false, isolated: [] })
  }
  return (
    <>
      <Button size="sm" variant="secondary" disabled={isBusy} onClick={() => void attempt(apply)}>
        {label}
      </Button>
      {error && <InlineError className="basis-full">{error}</InlineError>}
    </>
  )
}
