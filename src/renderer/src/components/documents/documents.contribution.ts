/*
 * Registers documents with the workbench: a page, a command, a sidebar branch, a panel tab, the
 * wording for tool calls and a settings card. The larger components sit behind dynamic imports, so
 * they are not loaded along with this registration. When sessions or projects end, it also
 * supplies the sentences on what is lost with them.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import { FilePen, FilePlus, FileText, LibraryBig } from 'lucide-react'
import { contribute, lazyPiece, lazyView } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { listUnsavedFiles } from '../files/unsavedFiles.ts'
import { folderList } from '../folders/index.ts'
import { documentActions } from './documentActions.ts'
import { documentBranch, hasDocuments } from './documentBranch.ts'
import { DocumentBranchLine } from './DocumentBranchLine.tsx'
import { sessionDocuments } from './sessionDocuments.ts'
import type { DocumentPlace } from './openDocuments.ts'

/**
 * Merging into Views ties the view name "document" to a DocumentPlace, which is what openDocument
 * hands to openView.
 */
declare module '../../contributions/views.ts' {
  interface Views {
    document: DocumentPlace
  }
}

contribute('documents', {
  follows: [sessionDocuments, folderList],
  views: {
    document: {
      title: () => 'documents.name',
      Page: lazyView(async () => (await import('./DocumentPage.tsx')).DocumentPage),
    },
  },
  async endsWithSession({ id: sessionId }, isDeleted) {
    if (!isDeleted) return undefined
    // The key must be the same JSON text that documentLibrarySource uses as owner for the library
    // { sessionId }. Another field or spelling would match none of its drafts.
    const unsaved = await listUnsavedFiles(JSON.stringify({ sessionId }))
    const sentences = [
      await tellOwned([sessionId]),
      unsaved.length > 0 && i18n.t('files.lostWithSession', { paths: unsaved.join(', ') }),
    ]
    // The list can hold undefined or false. With both sentences absent the join gives an empty
    // string, which is turned into undefined, the same answer as for a session that is not
    // deleted.
    return sentences.filter(Boolean).join(' ') || undefined
  },
  endsWithProjects: ({ sessionIds }) => tellOwned(sessionIds),
  commands: {
    newDocument: {
      label: 'documents.newFile',
      icon: FilePlus,
      asks: true,
      when: ({ session }) => session !== null,
      // The assertion on the session relies on the condition above, which demands one.
      run: (workbench) => documentActions(workbench, { sessionId: workbench.now().session!.id }).create(),
    },
  },
  sidebarBranch: { of: documentBranch, Line: DocumentBranchLine },
  panelTabs: [
    {
      id: 'documents',
      label: 'documents.name',
      icon: LibraryBig,
      outlivesPage: true,
      // Either is enough: documents of the session itself or documents of its project path.
      when: (_, { id, projectPath }) => sessionDocuments.has(id) || hasDocuments(projectPath),
      Panel: lazyPiece(async () => (await import('./DocumentsTab.tsx')).DocumentsTab),
    },
  ],
  tools: {
    documentChange: {
      names: /^documents_(?:write|patch|format|edit_excel|create_folder|move|delete|image)$/,
      icon: FilePen,
      action: 'documents.actionChange',
      question: 'documents.question',
      target: findPath,
      done: 'documents.changed',
    },
    document: {
      names: /^documents_/,
      icon: FileText,
      action: 'documents.actionRead',
      question: 'documents.questionRead',
      target: findPath,
      done: 'documents.read',
    },
  },
  settings: [
    {
      section: 'documents',
      Card: lazyPiece(async () => (await import('./DocumentRulesCard.tsx')).DocumentRulesCard),
    },
  ],
})

function findPath(input: unknown): string | undefined {
  // The input of a tool call has no known shape, so one without a string path yields no target.
  return isRecord(input) && typeof input.path === 'string' ? input.path : undefined
}

/** Says that documents go with these sessions, also where nobody can look: they may. */
async function tellOwned(sessionIds: string[]): Promise<string | undefined> {
  const areOwned = await invoke('documents:areOwned', { sessionIds }).catch(() => true)
  return areOwned ? i18n.t('documents.goWithSession', { count: sessionIds.length }) : undefined
}
