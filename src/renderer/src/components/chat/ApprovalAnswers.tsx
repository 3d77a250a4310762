import type { ApprovalDecision, ApprovalRequest } from '@loomdesk/ipc/areas/approval'
import type { TFunction } from 'i18next'
import { useTranslation } from '../../i18n/index.ts'
import { folderNameOf } from '../folders/paths.ts'
import { Button } from '../ui/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { readableToolName } from '../../contributions/toolPresenter.ts'
import { nameSiteWork, nameToolWork } from '../../contributions/toolWork.ts'
import { answerButtons } from '../ui/useAnswer.ts'
import { nameSites } from '../ui/webPages.ts'

interface ApprovalAnswersProps {
  request: ApprovalRequest
  /** The name of the project, for which "always" counts. */
  project?: string | undefined
  /** A lasting answer opens one file, and not the folder that holds it. */
  isFileOnly: boolean
  disabled: boolean
  /** `choice` is one of the request's own. */
  onAnswer(decision: ApprovalDecision, choice?: string): void
}

/** The foot of an approval's card. It is in sight together with any part of the card, however long that is. */
export function ApprovalAnswers({ request, project, isFileOnly, disabled, onAnswer }: ApprovalAnswersProps) {
  const { t } = useTranslation()
  const answers = listAnswers(request)
  const isOnlyOnce = !answers.some(isLasting)
  return (
    <div className="sticky bottom-0 rounded-b-block border-t border-border bg-surface px-4 py-3 low:contents">
      {/* Equally wide in a narrow card, or the widest answer would stand out. In a low window, only these stay in view. */}
      <div
        className="flex flex-wrap gap-2 border-border bg-surface low:sticky low:bottom-0 low:border-t low:px-4 low:py-2 @max-sm:*:min-w-[calc(50%-4px)]"
        {...answerButtons}
      >
        {answers.map(({ decision, choice, isPrimary }) => (
          <Button
            key={choice ?? decision}
            variant={isPrimary ? 'primary' : 'secondary'}
            className="max-w-full"
            disabled={disabled}
            onClick={() => onAnswer(decision, choice)}
          >
            <span className="truncate">
              {/* Without a lasting answer beside it, "once" says nothing, and is wrong for a new automation. */}
              {decision === 'allow' && !choice && isOnlyOnce
                ? t('approval.answers.allow_only')
                : nameAnswer(t, decision, choice)}
            </span>
          </Button>
        ))}
      </div>
      <Coverage request={request} project={project} isFileOnly={isFileOnly} />
    </div>
  )
}

interface Answer {
  decision: ApprovalDecision
  choice?: string
  isPrimary?: boolean
}

/** Only answers that have an effect. The one to refuse is the second, where it never leaves the first line. */
function listAnswers({ choices, explanation }: ApprovalRequest): Answer[] {
  const { covers, riskCategory, hazards, classifier } = explanation
  const isDoubtful = classifier?.status === 'restricted'
  const once: Answer = { decision: 'allow' }
  const session: Answer[] = covers ? [{ decision: 'allow_session' }] : []
  const canBeRule = covers === 'tool' || covers === 'commands' || covers === 'sites'
  const always: Answer[] = canBeRule ? [{ decision: 'allow_always' }] : []
  const picks = choices?.map((choice): Answer => ({ decision: 'allow', choice }))
  // An agent that reads does so again and again.
  const usual = riskCategory === 'read' && !isDoubtful ? [...session, once, ...always] : [once, ...session, ...always]
  const [first, ...others] = picks ?? usual
  const isPrimary = !picks && !hazards && !isDoubtful
  return [...(first ? [{ ...first, isPrimary }] : []), { decision: 'deny' }, ...others]
}

const isLasting = ({ decision }: Answer) => decision.startsWith('allow_')

function nameAnswer(t: TFunction, decision: ApprovalDecision, choice?: string): string {
  if (choice === 'ask' || choice === 'auto') return t(`approval.choices.${choice}`)
  return choice ?? t(`approval.answers.${decision}`)
}

/** Says what the lasting answers allow besides this call. */
function Coverage({ request, project, isFileOnly }: Pick<ApprovalAnswersProps, 'request' | 'project' | 'isFileOnly'>) {
  const { t } = useTranslation()
  const what = useCoverage(request, isFileOnly)
  const lasting = listAnswers(request).filter(isLasting)
  if (lasting.length === 0) return null
  return (
    <div className="mt-2 flex flex-wrap gap-x-4 text-secondary wrap-anywhere text-muted low:mt-0 low:px-4 low:pb-3">
      {lasting.map(({ decision }) => (
        <p key={decision}>
          <span className="font-medium">{nameAnswer(t, decision)}:</span>{' '}
          {decision === 'allow_always' && project !== undefined
            ? t('approval.covers.inProject', { what, project })
            : what}
        </p>
      ))}
    </div>
  )
}

function useCoverage({ toolName, owner, input, explanation }: ApprovalRequest, isFileOnly: boolean): string {
  const { t } = useTranslation()
  const { covers, commands, path = '', directory = path, access = 'read' } = explanation
  if (covers === 'path') {
    const name = showHiddenCharacters(folderNameOf(isFileOnly ? path : directory))
    return t(`approval.covers.${access}${isFileOnly ? 'File' : 'Folder'}`, { name })
  }
  if (covers === 'input') return t('approval.covers.input')
  if (covers === 'commands') return t('approval.covers.commands', { count: commands?.length ?? 1 })
  if (covers === 'sites') return nameSiteWork(t, toolName, nameSites(input) ?? '')
  if (covers === 'reading') return t('approval.covers.reading', { tool: readableToolName(toolName) })
  return nameToolWork(t, toolName, owner)
}
