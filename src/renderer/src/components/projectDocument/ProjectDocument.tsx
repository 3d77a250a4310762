/*
 * Lays out a project's document: header, written sections, plans, flowboards and files in one
 * column, and the contributions in another. The contributions are read here once more for the
 * header and to find the block to highlight. When a contribution asks for its block, showBlock
 * remembers the id, which goes down to the sections as focusedBlock, and scrolls to the element
 * that carries it.
 */
import type { Project } from '@loomdesk/ipc/areas/project'
import { useState } from 'react'
import { useProjectReading } from '../projects/projectReading.ts'
import { Contributions } from './Contributions.tsx'
import { contributionsOf } from './contributions.ts'
import { DocumentSection } from './DocumentSection.tsx'
import { ProjectFiles } from './ProjectFiles.tsx'
import { ProjectFlowboards } from './ProjectFlowboards.tsx'
import { ProjectHeader } from './ProjectHeader.tsx'
import { ProjectPlans } from './ProjectPlans.tsx'
import { readSection, WRITTEN_SECTIONS } from './sections.ts'

interface ProjectDocumentProps {
  project: Project
  onOpenPlan(planId: string): void
  onNewPlan(): void
}

/** The contributions stand beside the text, and below it where there is no room. */
export function ProjectDocument({ project, onOpenPlan, onNewPlan }: ProjectDocumentProps) {
  // The local name document hides the browser's global one, so the search for a block below has to
  // go through window.document.
  const { id, version, document } = project
  const contributions = contributionsOf(id)
  const { value } = useProjectReading(contributions)
  // Undefined until the person asks for a block. From then on that choice wins over the default
  // below.
  const [shownBlock, setShownBlock] = useState<string>()
  const [showsContributions, setShowsContributions] = useState(true)
  // Without a choice, the last contribution in the list that names a block decides. With one that
  // has no blockId followed by one about "risk", the block "risk" is highlighted.
  const focusedBlock = shownBlock ?? value?.findLast(({ blockId }) => blockId)?.blockId ?? undefined
  // The id is escaped because it stands inside a quoted selector. A block that is not on the page
  // is still remembered, but nothing scrolls. With "nearest" the page does not move if the block
  // is in view already.
  const showBlock = (blockId: string) => {
    setShownBlock(blockId)
    window.document.querySelector(`[data-block="${CSS.escape(blockId)}"]`)?.scrollIntoView({ block: 'nearest' })
  }
  return (
    <div className="@container">
      <div className="mx-auto grid max-w-180 gap-x-12 gap-y-8 px-3 pt-3 pb-12 @3xl:max-w-260 @3xl:grid-cols-[minmax(0,1fr)_17rem] @3xl:px-8">
        <article className="flex min-w-0 flex-col gap-6 text-conversation">
          <ProjectHeader
            project={project}
            contributions={value ?? []}
            showsContributions={showsContributions}
            onToggleContributions={() => setShowsContributions(!showsContributions)}
          />
          {WRITTEN_SECTIONS.map((section) => (
            <DocumentSection
              key={section}
              projectId={id}
              section={section}
              blocks={readSection(document, section)}
              focusedBlock={focusedBlock}
            />
          ))}
          <ProjectPlans project={project} onOpenPlan={onOpenPlan} onNewPlan={onNewPlan} />
          <ProjectFlowboards projectId={id} />
          <ProjectFiles project={project} />
        </article>
        {showsContributions && (
          <aside className="min-w-0 @3xl:pt-2">
            <Contributions contributions={contributions} version={version} onShowBlock={showBlock} />
          </aside>
        )}
      </div>
    </div>
  )
}
