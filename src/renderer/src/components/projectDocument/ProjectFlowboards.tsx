/*
 * Shows the flowboards of a project as a section of its document, with a status and a menu for
 * each and a button to create one. The list comes from a reading looked up by project id, and this
 * component keeps no state of its own. Opening a row and creating a flowboard both go through the
 * workbench.
 */
import { Ellipsis, Plus, Workflow } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { FlowboardMenuItems } from '../flowboards/FlowboardMenuItems.tsx'
import { FlowboardStatus } from '../flowboards/FlowboardStatus.tsx'
import { createFlowboard, flowboardsOf } from '../flowboards/projectFlowboards.ts'
import { ReadingProblem } from '../projects/index.ts'
import { useProjectReading } from '../projects/projectReading.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuTrigger,
  Icon,
  IconButton,
  ListRow,
} from '../ui/index.ts'
import { sectionId } from './sections.ts'

export function ProjectFlowboards({ projectId }: { projectId: string }) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const canWrite = useCanWrite()
  // The reading object itself is needed as well as its value, because its reload is what the error
  // message offers for trying again.
  const reading = flowboardsOf(projectId)
  // The value is undefined until something has been read. The default makes that look like an
  // empty list, so loading and error have to be asked too before the text says that there are
  // none.
  const { value: flowboards = [], loading, error } = useProjectReading(reading)
  // An error does not replace the list: flowboards that were read before stay below it. The menu
  // stands beside the row and not within it, so pressing it does not open the flowboard as well.
  // The right to write decides here only about the button for creating. The section's id and
  // tabIndex make it a target for the header's menu of contents.
  return (
    <section
      tabIndex={-1}
      id={sectionId('flowboards')}
      aria-label={t('projectDocument.flowboards')}
      className="scroll-mt-4 outline-none"
    >
      <h3 className="font-semibold">{t('projectDocument.flowboards')}</h3>
      {error && <ReadingProblem error={error} onRetry={reading.reload} className="mt-1" />}
      {flowboards.length === 0 && !loading && !error && (
        <p className="mt-1 text-subtle">{t('projectDocument.noFlowboards')}</p>
      )}
      <ul className="-mx-2 mt-1 text-interface">
        {flowboards.map((flowboard) => (
          <li key={flowboard.id} className="flex items-center gap-1">
            <ListRow onClick={() => workbench.openProjectItem({ kind: 'flowboard', projectId, id: flowboard.id })}>
              <Icon icon={Workflow} className="text-subtle" />
              <span className="truncate">{flowboard.title}</span>
              <FlowboardStatus flowboardId={flowboard.id} />
            </ListRow>
            <DropdownMenu>
              <DropdownMenuTrigger asChild>
                <IconButton
                  icon={Ellipsis}
                  size="sm"
                  label={t('projectDocument.flowboardMenu', { title: flowboard.title })}
                />
              </DropdownMenuTrigger>
              <DropdownMenuContent align="end">
                <FlowboardMenuItems {...{ projectId, flowboard }} />
              </DropdownMenuContent>
            </DropdownMenu>
          </li>
        ))}
      </ul>
      {canWrite && (
        <Button
          size="sm"
          variant="secondary"
          className="mt-2"
          onClick={() => void createFlowboard(workbench, projectId)}
        >
          <Icon icon={Plus} size="sm" />
          {t('flowboard.create')}
        </Button>
      )}
    </section>
  )
}
