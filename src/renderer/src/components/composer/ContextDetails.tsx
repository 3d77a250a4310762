/*
 * Unfolds a breakdown of what occupies an agent's context. While it is closed nothing is
 * requested: opening mounts the inner part, which makes three diagnostic calls at once and shows
 * their answers as one reading. The sections of that reading serve twice, for the table of sizes
 * and for the list of tools that can be checked. Checking a tool makes a further call of its own,
 * with its own error, so it can fail without touching the rest.
 */
import type { DiagnosticStage, SystemComponent, ToolStage } from '@loomdesk/engine-shared/browser'
import type { ChannelAnswer } from '@loomdesk/ipc'
import { Fragment, useContext, useState } from 'react'
import { describeProviderTool, getToolPresenter, readableToolSource } from '../../contributions/toolPresenter.ts'
import { formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { ConversationContext } from '../chat/useSessionChat.ts'
import { runOf } from '../sessions/index.ts'
import { InlineError, Select, useAttempt } from '../ui/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { observeContextUsage } from '../usage/index.ts'

/**
 * Taken from the channel's own answer type, so a change to the channel shows up here when types
 * are checked.
 */
type Section = ChannelAnswer<'diagnostics:context'>['sections'][number]

interface ContextDetailsProps {
  sessionId: string
  isOpen: boolean
  onToggle(): void
}

/** What fills the context of a session's agent, for those who want to know. */
export function ContextDetails({ sessionId, isOpen, onToggle }: ContextDetailsProps) {
  const { t } = useTranslation()
  return (
    <>
      <DisclosureButton isOpen={isOpen} onClick={onToggle}>
        {t(isOpen ? 'context.hideDetails' : 'context.showDetails')}
      </DisclosureButton>
      {isOpen && <Details sessionId={sessionId} />}
    </>
  )
}

/** Reads anew whenever it appears. */
function Details({ sessionId }: { sessionId: string }) {
  const conversation = useContext(ConversationContext)
  // The initialiser runs once per mount, which gives one reading for as long as the details are
  // open. Closing unmounts the component and drops it. The reading keeps the session and
  // conversation of the first render, so another session needs a new mount.
  const [reading] = useState(
    () =>
      new SharedReading({
        async read() {
          // Fetched with getState and not by subscription: tokens that arrive later do not start
          // new calls, while a retry takes the numbers of its own moment.
          const { contextTokens } = runOf(sessionId).getState()
          const contextUsage = observeContextUsage(contextTokens, conversation?.getState().events)
          // The calls do not depend on one another and run side by side. If one rejects, the whole
          // reading fails, so the parts below can count on having all three answers.
          const [{ sections }, { components }, { rules }] = await Promise.all([
            invoke('diagnostics:context', { sessionId, contextUsage }),
            invoke('diagnostics:systemDoctor', { sessionId }),
            invoke('diagnostics:effectiveConfig', { sessionId }),
          ])
          return { sections, components, rules }
        },
      }),
  )
  // Value and error are looked at separately below, so an error does not by itself hide a value
  // that is there.
  const { value, error } = useStore(reading)
  return (
    <>
      {error !== null && <InlineError onRetry={reading.reload}>{error}</InlineError>}
      {value && (
        <div className="flex flex-col gap-3 pl-6">
          <dl className={grid}>
            {value.sections.filter(isThere).map((section) => (
              <SectionRow key={section.kind} section={section} />
            ))}
          </dl>
          <Rules rules={value.rules} />
          <Components components={value.components} />
          <ToolDoctor sessionId={sessionId} sections={value.sections} />
        </div>
      )}
    </>
  )
}

/**
 * Shared by the lists of sections, rules and stages, so that they line up: names take the free
 * width, the right column is as wide as its content.
 */
const grid = 'grid grid-cols-[1fr_auto] gap-x-2 gap-y-1 tabular-nums'

function Rules({ rules }: ChannelAnswer<'diagnostics:effectiveConfig'>) {
  const { t } = useTranslation()
  // A rule that is switched off or has a problem is left out. When none remains, the heading goes
  // as well.
  const followed = rules.filter(({ disabled, problem }) => !disabled && !problem)
  if (followed.length === 0) return null
  return (
    <div>
      <h4 className="text-meta text-subtle">{t('context.rules')}</h4>
      <dl className={grid}>
        {followed.map(({ path, name, source }) => (
          <Fragment key={path}>
            <dt className="truncate" title={path}>
              {name}
            </dt>
            <dd className="text-right text-muted">{t(`context.ruleSources.${source}`)}</dd>
          </Fragment>
        ))}
      </dl>
    </div>
  )
}

/** What the application does not have need not be told here. */
function Components({ components }: Pick<ChannelAnswer<'diagnostics:systemDoctor'>, 'components'>) {
  const { t } = useTranslation()
  // Collects the translated names of the components with one status, such as "A · B" for two of
  // them and an empty string for none. Object.entries widens the keys to plain strings, hence the
  // cast. A component whose status is neither 'pass' nor 'blocked' is listed nowhere.
  const nameAll = (wanted: DiagnosticStage['status']) =>
    (Object.entries(components) as [SystemComponent, DiagnosticStage][])
      .filter(([, { status }]) => status === wanted)
      .map(([name]) => t(`context.components.${name}`))
      .join(' · ')
  // Empty when nothing is blocked, which keeps the error line below away.
  const missing = nameAll('blocked')
  return (
    <div>
      <h4 className="text-meta text-subtle">{t('context.system')}</h4>
      <p className="text-pretty">{nameAll('pass')}</p>
      {missing && <InlineError>{t('context.missing', { names: missing })}</InlineError>}
    </div>
  )
}

/** Shows how far a call of one of the agent's tools would get. */
function ToolDoctor({ sessionId, sections }: { sessionId: string; sections: readonly Section[] }) {
  const { t } = useTranslation()
  // Undefined until a tool has been checked. It also supplies the value of the select, so the
  // choice shown and the stages shown belong together.
  const [report, setReport] = useState<ChannelAnswer<'diagnostics:toolDoctor'>>()
  const { error, attempt } = useAttempt()
  // Sections of another kind add an empty array, which flatMap drops. Unavailable tools cannot be
  // chosen.
  const names = sections.flatMap(({ kind, items }) =>
    kind === 'tools' ? items.filter(({ status }) => status !== 'unavailable').map(({ name }) => name) : [],
  )
  // Has to stay below the hooks, which must run in the same order in every render.
  if (names.length === 0) return null
  // The empty name is the first option: it clears the report without a call. A failed call does
  // not get as far as setReport, so the former report and the former choice stay beside the error.
  const choose = (toolName: string) =>
    attempt(async () => {
      const { category } = getToolPresenter(toolName)
      const presenter = {
        toolName,
        registry: 'renderer-tool-presenters',
        category,
        labelKey: describeProviderTool(toolName).key,
      }
      setReport(toolName ? await invoke('diagnostics:toolDoctor', { sessionId, toolName, presenter }) : undefined)
    })
  return (
    <div className="flex flex-col gap-2">
      <Select
        aria-label={t('context.checkTool')}
        value={report?.toolName ?? ''}
        options={[
          { value: '', label: t('context.checkTool') },
          ...names.toSorted().map((name) => ({ value: name, label: readableToolSource(name) })),
        ]}
        onChange={({ target }) => void choose(target.value)}
      />
      {error && <InlineError>{error}</InlineError>}
      {report && (
        <dl className={grid}>
          {(Object.entries(report.stages) as [ToolStage, DiagnosticStage][]).map(([name, stage]) => (
            <Fragment key={name}>
              <dt>{t(`context.stages.${name}`)}</dt>
              <dd className="text-right text-muted" title={stage.reasonCode}>
                {t(`context.statuses.${describeStatus(stage)}`)}
              </dd>
            </Fragment>
          ))}
        </dl>
      )}
    </div>
  )
}

/**
 * This one reason code gets its own wording whatever the status is: a stage that is 'blocked' for
 * it reads as 'onceLoaded'. Other stages show their status.
 */
function describeStatus({ status, reasonCode }: DiagnosticStage) {
  return reasonCode === 'runtime-executor-deferred' ? 'onceLoaded' : status
}

/**
 * Zero tokens with high uncertainty means that the size is unknown, not that the section is empty,
 * so its row stays.
 */
function isThere({ estimatedTokens, uncertainty }: Section): boolean {
  return estimatedTokens > 0 || uncertainty === 'high'
}

/**
 * The uncertainty decides the right column: 'none' gives the bare number, 'high' replaces it by
 * words, and anything between puts ≈ before it. The number of tools is likewise told only when the
 * uncertainty is not high.
 */
function SectionRow({ section: { kind, estimatedTokens, uncertainty, itemCount } }: { section: Section }) {
  const { t } = useTranslation()
  const tokens = formatTokens(estimatedTokens)
  const size = uncertainty === 'none' ? tokens : `≈ ${tokens}`
  return (
    <>
      <dt>
        {kind === 'tools' && uncertainty !== 'high'
          ? t('context.sections.countedTools', { count: itemCount })
          : t(`context.sections.${kind as 'activeTurn' | 'tools' | 'individualMemory'}`)}
      </dt>
      <dd className="text-right">{uncertainty === 'high' ? t('context.notKnown') : size}</dd>
    </>
  )
}
