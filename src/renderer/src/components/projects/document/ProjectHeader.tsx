/*
 * Renders the head of a project's document: title, phase, progress of the plans, and a menu that
 * closes or reopens the analysis and jumps to a section. The project comes in as a property, while
 * the actions and the plans come from hooks keyed by its id. Closing takes two steps, as the menu
 * item merely opens a dialog that confirms it; reopening runs at once and tells a failure.
 */
import type { Project, ProjectContribution } from '@loomdesk/ipc/areas/project'
import { Ellipsis, LockKeyhole, LockKeyholeOpen } from 'lucide-react'
import { useState } from 'react'
import { formatDay } from '../../../i18n/format.ts'
import { useTranslation } from '../../../i18n/index.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
  tellFailure,
} from '../../ui/index.ts'
import { useProjectPlans } from '../projectPlans.ts'
import { useProject } from '../projects.ts'
import { useCanWrite } from '../useCanWrite.ts'
import { CloseAnalysisDialog } from './CloseAnalysisDialog.tsx'
import { ProjectProgress } from './ProjectProgress.tsx'
import { SECTIONS, sectionId } from './sections.ts'

interface ProjectHeaderProps {
  project: Project
  /**
   * May hold picked up ones too: the closing dialog gets just those whose `pickedUp` is null.
   */
  contributions: readonly ProjectContribution[]
}

/**
 * People who cannot write still get the menu, but with the list of sections alone. A section
 * scrolls into view by the element id from `sectionId`, and nothing happens while no such element
 * is on the page. Labels come from two text groups: `idea` reads `projectDocument.idea`, whereas
 * `contributions` reads `projectDocument.section.contributions`.
 */
export function ProjectHeader({ project, contributions }: ProjectHeaderProps) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  const { close, reopen } = useProject(project.id)
  // The path is handed on to the shared plans of this project, which send it along with their next
  // reading.
  const { plans } = useProjectPlans(project.id, project.repoPath)
  // The dialog is mounted only while this is true, so it starts afresh each time it is opened.
  const [isClosing, setClosing] = useState(false)
  // A null `analysisClosedAt` means that the analysis is open. It selects the menu item and leaves
  // out the closing day behind the phase.
  const { title, phase, analysisClosedAt } = project
  return (
    <header>
      <div className="flex items-start gap-2">
        <h2 className="min-w-0 flex-1 text-page font-semibold wrap-anywhere">{title}</h2>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton icon={Ellipsis} label={t('projectDocument.menu')} />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {canWrite && (
              <>
                {analysisClosedAt === null ? (
                  <DropdownMenuItem icon={LockKeyhole} onSelect={() => setClosing(true)}>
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
            <DropdownMenuLabel>{t('projectDocument.contents')}</DropdownMenuLabel>
            {SECTIONS.map((section) => (
              <DropdownMenuItem
                key={section}
                onSelect={() => document.getElementById(sectionId(section))?.scrollIntoView({ block: 'start' })}
              >
                {t(
                  section === 'idea' || section === 'plans'
                    ? `projectDocument.${section}`
                    : `projectDocument.section.${section}`,
                )}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
      <p className="text-secondary text-muted">
        {t(`projectDocument.phase.${phase}`)}
        {analysisClosedAt !== null && ` · ${t('projectDocument.closedOn', { date: formatDay(analysisClosedAt) })}`}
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
