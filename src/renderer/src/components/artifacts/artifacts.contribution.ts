import { formatError, isRecord } from '@loomdesk/engine-shared/browser'
import { Newspaper } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { artifactBranch } from './artifactBranch.ts'
import { ArtifactBranchLine } from './ArtifactBranchLine.tsx'
import { openTargetOf } from './panelTargets.ts'
import { sessionArtifacts } from './sessionArtifacts.ts'

contribute('artifacts', {
  follows: [sessionArtifacts],
  panelTabs: [
    {
      id: 'artifacts',
      label: 'artifacts.name',
      icon: Newspaper,
      outlivesPage: true,
      when: (_, { id }) => sessionArtifacts.has(id),
      opensWith: (event) => (event.kind === 'artifacts-open-in-panel' ? event.sessionId : undefined),
      take(event) {
        if (event.kind === 'artifacts-open-in-panel') openTargetOf(event.sessionId).set(event.payload.target)
      },
      Panel: lazyPiece(async () => (await import('./ArtifactsPanel.tsx')).ArtifactsTab),
    },
  ],
  projectItems: {
    artifacts: {
      label: 'artifacts.name',
      icon: Newspaper,
      findTab: (id, { projectId }) => (projectId === id ? 'artifacts' : undefined),
      Panel: lazyPiece(async () => (await import('./ArtifactsPanel.tsx')).ProjectArtifacts),
    },
  },
  sidebarBranch: { of: artifactBranch, Line: ArtifactBranchLine },
  async endsWithSession({ id }, isDeleted) {
    return isDeleted ? countOwned({ sessionIds: [id], projectIds: [] }, 'artifacts.goWithSession') : undefined
  },
  endsWithProjects: (gone) => countOwned(gone, 'artifacts.goWithProject'),
  tools: {
    artifact: {
      names: /^artifact(?:s|_categories|_designs)$/,
      icon: Newspaper,
      action: 'artifacts.action',
      question: 'artifacts.question',
      target: (input) => (isRecord(input) && typeof input.title === 'string' ? input.title : undefined),
      done: 'artifacts.done',
    },
  },
  settings: [
    {
      section: 'documents',
      Card: lazyPiece(async () => (await import('./DesignsCard.tsx')).DesignsCard),
    },
  ],
})

/** Says how many go to the trash, if any do. */
async function countOwned(
  owners: { sessionIds: string[]; projectIds: string[] },
  text: 'artifacts.goWithSession' | 'artifacts.goWithProject',
): Promise<string | undefined> {
  try {
    const { count } = await invoke('artifacts:countOwned', owners)
    return count > 0 ? i18n.t(text, { count }) : undefined
  } catch (error) {
    return i18n.t('artifacts.notCounted', { reason: formatError(error) })
  }
}
