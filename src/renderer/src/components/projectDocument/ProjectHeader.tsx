/*
 * Shows a project's title, phase and progress, and a menu that closes or reopens the analysis,
 * toggles the contributions and leads to a section. Going to a section takes two steps: choosing
 * an entry only notes the section in a ref, and the jump happens once the menu has closed and is
 * about to give the focus back. Closing the analysis goes through a dialog, while reopening
 * happens at once.
 */
import type { Project, ProjectContribution } from '@loomdesk/ipc/areas/project'
import { Ellipsis, LockKeyhole, LockKeyholeOpen, MessagesSquare } from 'lucide-react'
import { useRef, useState } from 'react'
import { formatDay } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
} from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { namePhase } from '../projects/namePhase.ts'
import { useProjectPlans } from '../projects/projectPlans.ts'
import { useProject } from '../projects/projects.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { CloseAnalysisDialog } from './CloseAnalysisDialog.tsx'
import { ProjectProgress } from './ProjectProgress.tsx'
import { SECTIONS, sectionId, type Section } from './sections.ts'

interface ProjectHeaderProps {
  project: Project
  /**
   * Expected whole. Only those whose pickedUp is null are passed on to the dialog that closes the
   * analysis.
   */
  contributions: readonly ProjectContribution[]
  showsContributions: boolean
  onToggleContributions(): void
}

export function ProjectHeader({ project, contributions, ...pane }: ProjectHeaderProps) {
  const { showsContributions, onToggleContributions } = pane
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  // The title, the phase and the closing day come from the project passed in. What is read here
  // serves for the two actions and for asOf, the day shown as a warning when there is one.
  const { project: read, close, reopen } = useProject(project.id)
  const { plans } = useProjectPlans(project.id, project.repoPath)
  // The dialog is mounted only while this is true, so it starts afresh each time it is opened.
  const [isClosing, setClosing] = useState(false)
  const { title, phase, analysisClosedAt } = project
  // A ref and not state, because nothing on the page depends on it: it only carries the choice
  // from the menu entry to the moment of closing.
  const chosen = useRef<Section>(undefined)
  // Runs at each closing of the menu, also when nothing was chosen. It then returns early, and the
  // focus goes back to the menu's button as usual.
  const goToChosen = (event: Event) => {
    const section = chosen.current && document.getElementById(sectionId(chosen.current))
    // Cleared before anything else, or closing the menu later with Escape would jump to the old
    // choice again.
    chosen.current = undefined
    if (!section) return
    // The menu's button would take the focus, and the page back to it.
    event.preventDefault()
    // Focusing would scroll by itself to wherever the browser likes. That is held back, so the
    // next line alone puts the start of the section at the top.
    section.focus({ preventScroll: true })
    section.scrollIntoView({ block: 'start' })
  }
  // The entry for the contributions is left out while they are hidden, since they are not on the
  // page then and the jump would find nothing. Plans, flowboards and contributions have
  // translation keys of their own; the other sections share the ones under "section".
  return (
    <header>
      <div className="-mr-1 flex items-start gap-2">
        <h2 className="min-w-0 flex-1 text-title font-semibold line-clamp-4 wrap-anywhere">{title}</h2>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton icon={Ellipsis} label={t('projectDocument.menu')} />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end" onCloseAutoFocus={goToChosen}>
            {canWrite && (
              <>
                {analysisClosedAt === null ? (
                  <DropdownMenuItem asks icon={LockKeyhole} onSelect={() => setClosing(true)}>
                    {t('projectDocument.closeAnalysis')}
                  </DropdownMenuItem>
                ) : (
                  <DropdownMenuItem
                    icon={LockKeyholeOpen}
                    onSelect={() => void tellFailure(reopen(), t('projectDocument.failed'))}
                  >
                    {t('projectDocument.reopenAnalysis')}
                  </DropdownMenuItem>
                )}
                <DropdownMenuSeparator />
              </>
            )}
            <DropdownMenuItem icon={MessagesSquare} onSelect={onToggleContributions}>
              {t(showsContributions ? 'projectDocument.hideContributions' : 'projectDocument.showContributions')}
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuLabel>{t('projectDocument.contents')}</DropdownMenuLabel>
            {SECTIONS.filter((section) => section !== 'contributions' || showsContributions).map((section) => (
              <DropdownMenuItem key={section} onSelect={() => (chosen.current = section)}>
                {t(
                  section === 'plans' || section === 'flowboards' || section === 'contributions'
                    ? `projectDocument.${section}`
                    : `projectDocument.section.${section}`,
                )}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
      <p className="text-secondary text-muted">
        {namePhase('projectDocument.phase', phase)}
        {analysisClosedAt !== null && ` · ${t('projectDocument.closedOn', { date: formatDay(analysisClosedAt) })}`}
        {read?.asOf && (
          <span className="text-warning"> · {t('projectDocument.asOf', { date: formatDay(read.asOf) })}</span>
        )}
      </p>
      <ProjectProgress plans={plans} />
      {isClosing && (
        <CloseAnalysisDialog
          contributions={contributions.filter(({ pickedUp }) => pickedUp === null)}
          onConfirm={close}
          onClose={() => setClosing(false)}
        />
      )}
    </header>
  )
}
