/*
 * Registers artifacts with the app: a panel tab per session, an item per project, a sidebar
 * branch, the wording for the agent's tools and a settings card. The panels and the card are
 * imported lazily. An event to open an artifact first names its session and then stores the target
 * for that session's panel. The helpers below read tool input of unknown shape and count what
 * would go when sessions or projects do.
 */
import { formatError, isRecord } from '@loomdesk/engine-shared/browser'
import type { ParseKeys } from 'i18next'
import { Newspaper } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { artifactBranch } from './artifactBranch.ts'
import { ArtifactBranchLine } from './ArtifactBranchLine.tsx'
import { listTexts } from './listTexts.ts'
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
      // Answers the session whose panel should open, or undefined for other events. take then
      // stores the target under the same session id.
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
    // Nothing is counted when a session ends without being deleted.
    return isDeleted ? countOwned({ sessionIds: [id], projectIds: [] }, 'artifacts.goWithSession') : undefined
  },
  endsWithProjects: (gone) => countOwned(gone, 'artifacts.goWithProject'),
  tools: {
    artifact: {
      names: /^artifact(?:s|_designs|_categories)$/,
      icon: Newspaper,
      action: 'artifactTools.action',
      question: (_, input) => findQuestion(input),
      target: findTitle,
      done: 'artifactTools.done',
      // Of the names matched above, only "artifacts" gets a text for what a permission covers.
      covers: (tool) => (tool === 'artifacts' ? 'artifactTools.covers' : undefined),
    },
    deliverable: {
      names: /^(?:create_artifact|deliver_file)$/,
      icon: Newspaper,
      action: 'artifactTools.handOver',
      // The named question contains a target, so it is used only if findFileName finds one, the
      // same function that supplies the target.
      question: (_, input) =>
        findFileName(input) === undefined ? 'artifactTools.handOverQuestion' : 'artifactTools.handOverNamed',
      target: findFileName,
      details: ({ artifact }) => (isRecord(artifact) ? [listTexts(artifact).join('\n')] : undefined),
      done: 'artifactTools.handedOver',
      covers: (tool) => (tool === 'create_artifact' ? 'artifactTools.makingCovers' : 'artifactTools.handOverCovers'),
    },
  },
  settings: [
    {
      section: 'documents',
      Card: lazyPiece(async () => (await import('./DesignsCard.tsx')).DesignsCard),
    },
  ],
})

/**
 * Chooses the question by the action in the input. Input that is no record, or has an unknown
 * action, falls to the general question about changing, so an unknown action is not presented as
 * mere reading.
 */
function findQuestion(input: unknown): ParseKeys {
  switch (isRecord(input) ? input.action : undefined) {
    case 'create':
      // The creation text names its target, so without a title the general question is asked.
      return findTitle(input) === undefined ? 'artifactTools.question' : 'artifactTools.creation'
    case 'delete':
      return 'artifactTools.deletion'
    case 'open':
    case 'list':
    case 'read':
    case 'preview':
      return 'artifactTools.reading'
    default:
      return 'artifactTools.question'
  }
}

function findTitle(input: unknown): string | undefined {
  // The name counts only if title is null or undefined. With title 5 and name "Shop" the result is
  // undefined, as 5 is taken and then fails the string check.
  const title = isRecord(input) ? (input.title ?? input.name) : undefined
  return typeof title === 'string' ? title : undefined
}

/**
 * An artifact record takes precedence over a path. A title "Menu" with format "pdf" gives
 * "Menu.pdf"; without such a record the path is returned as it is.
 */
function findFileName(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined
  const { artifact, path } = input
  if (!isRecord(artifact)) return typeof path === 'string' ? path : undefined
  return typeof artifact.title === 'string' ? `${artifact.title}.${String(artifact.format)}` : undefined
}

/** Says how many go to the trash, if any do. */
async function countOwned(
  owners: { sessionIds: string[]; projectIds: string[] },
  text: 'artifacts.goWithSession' | 'artifacts.goWithProject',
): Promise<string | undefined> {
  try {
    const { count } = await invoke('artifacts:countOwned', owners)
    // With nothing to lose there is no sentence, so the caller gets undefined and not a text about
    // zero artifacts.
    return count > 0 ? i18n.t(text, { count }) : undefined
  } catch (error) {
    // A failed count becomes a sentence with its reason and does not reject, so the caller is told
    // that the number is unknown.
    return i18n.t('artifacts.notCounted', { reason: formatError(error) })
  }
}
