/*
 * Lists the contributions to a project's document and, for those who may write, offers a box to
 * add one. The list and the unsent text both come from the `ProjectContributions` object that is
 * passed in, while each row keeps for itself whether it is open. Opening a row also reports the
 * block that it is about, so that the parent can show it.
 */
import type { ProjectContribution } from '@loomdesk/ipc/areas/project'
import { useState } from 'react'
import { formatDay } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { DisclosureButton } from '../ui/Collapsible.tsx'
import { Markdown } from '../ui/Markdown.tsx'
import { Button, InlineError, isTouch, Textarea, useAttempt } from '../ui/index.ts'
import { ReadingProblem } from '../projects/ReadingProblem.tsx'
import { useProjectReading } from '../projects/projectReading.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import type { ProjectContributions } from './contributions.ts'
import { sectionId } from './sections.ts'
import { summarize } from './summarize.ts'

interface ContributionsProps {
  contributions: ProjectContributions
  /** The version of the project. */
  version: number
  /** The person wants to see what a contribution is about. */
  onShowBlock(blockId: string): void
}

/** What stands beside the document, the newest first. */
export function Contributions({ contributions, version, onShowBlock }: ContributionsProps) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  // `value` falls back to an empty list before the first answer, so emptiness alone proves
  // nothing: the text for no contributions also needs `loading` and `error` to be unset. The order
  // is turned round with `toReversed`, which copies and leaves the array of the reading as it is.
  const { value = [], loading, error } = useProjectReading(contributions)
  return (
    <section
      tabIndex={-1}
      id={sectionId('contributions')}
      aria-label={t('projectDocument.contributions')}
      className="flex flex-col gap-3"
    >
      <h3 className="font-semibold">{t('projectDocument.contributions')}</h3>
      {canWrite && <ContributeBox contributions={contributions} />}
      {error && <ReadingProblem error={error} onRetry={contributions.reload} className="" />}
      {value.length === 0 && !loading && !error && (
        <p className="text-secondary text-pretty text-muted">{t('projectDocument.noContributions')}</p>
      )}
      <ul className="divide-y divide-border">
        {value.toReversed().map((contribution) => (
          <li key={contribution.id}>
            <ContributionRow contribution={contribution} version={version} onShowBlock={onShowBlock} />
          </li>
        ))}
      </ul>
    </section>
  )
}

interface ContributionRowProps extends Omit<ContributionsProps, 'contributions'> {
  contribution: ProjectContribution
}

/**
 * One contribution, closed at first: a summary while closed, the whole text as Markdown when open.
 * It counts as older if its `documentVersion` is below `version`: 3 is marked at version 5, but 5
 * is not.
 */
function ContributionRow({ contribution, version, onShowBlock }: ContributionRowProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const { authorName, authorKind, model, createdAt, documentVersion, pickedUp, text, blockId } = contribution
  // Missing parts are left out before joining, so no separator stands alone. An agent without a
  // model gets the general wording instead: a name, that wording and the day, joined by “ · ”.
  const facts = [
    // The local account has no name.
    ...(authorName ? [authorName] : []),
    ...(authorKind === 'agent' ? [model || t('projectDocument.byAgent')] : []),
    formatDay(createdAt, { day: 'numeric', month: 'short', year: 'numeric' }),
    ...(pickedUp ? [t('projectDocument.pickedUp')] : []),
  ]
  const toggle = () => {
    // `isOpen` still has the value from before the click, so the block is reported on opening
    // only, not on closing, and not for a contribution without a block.
    if (!isOpen && blockId) onShowBlock(blockId)
    setOpen(!isOpen)
  }
  return (
    <>
      <DisclosureButton isOpen={isOpen} onClick={toggle} className="py-1.5">
        <span className="min-w-0 flex-1">
          <span className="block text-secondary wrap-anywhere">
            {facts.join(' · ')}
            {documentVersion < version && <i> ({t('projectDocument.olderVersion')})</i>}
          </span>
          {!isOpen && <span className="block truncate text-fg">{summarize(text)}</span>}
        </span>
      </DisclosureButton>
      {isOpen && <Markdown className="pb-3 pl-5.5">{text}</Markdown>}
    </>
  )
}

/**
 * The text is kept in `contributions.draft` rather than in the state of this component, so it is
 * still there when the box is taken away and shown again for the same object.
 */
function ContributeBox({ contributions }: { contributions: ProjectContributions }) {
  const { t } = useTranslation()
  const text = useStore(contributions.draft)
  const { isBusy, error, attempt } = useAttempt()
  // Text of nothing but spaces or line breaks counts as empty, and while one contribution is on
  // its way no second one can start.
  const canSend = text.trim() !== '' && !isBusy
  const send = async () => {
    // Checked here as well, because the Enter key calls `send` without passing the disabled
    // button. `contribute` is given no text, as it is already in the draft.
    if (canSend) await attempt(() => contributions.contribute())
  }
  return (
    <div className="flex flex-col items-start gap-2">
      <Textarea
        minRows={2}
        aria-label={t('projectDocument.contribute')}
        placeholder={t('projectDocument.contribute')}
        title={isTouch() ? undefined : t('projectDocument.contributeHint')}
        value={text}
        onChange={(event) => contributions.draft.set(event.target.value)}
        onKeyDown={(event) => {
          // Shift+Enter keeps its usual line break, and an Enter that only confirms a character of
          // an input method must not send half a word.
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          // Keeps the line break out of the text. This also holds when nothing can be sent, so
          // Enter in an empty box does nothing.
          event.preventDefault()
          void send()
        }}
      />
      {error && <InlineError>{error}</InlineError>}
      <Button size="sm" variant="secondary" disabled={!canSend} onClick={() => void send()}>
        {t('projectDocument.submit')}
      </Button>
    </div>
  )
}
