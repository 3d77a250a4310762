/*
 * Lists the files attached to a project, opens them, and lets them be added by dropping and
 * removed by a button. A file lives in two places: as a document in the project's own library and
 * as an attachment record that points to it by storageKey. Adding writes the document first and
 * then the record. The answers to attaching and detaching carry the whole new list, which goes
 * straight into the shared reading, and project events make that reading load again.
 */
import type { Project, ProjectAttachment } from '@loomdesk/ipc/areas/project'
import { FileText, X } from 'lucide-react'
import type { DragEvent } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { formatBytes, formatDay } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { getDroppedFilePath, invoke, isRemoteClient, onEvent } from '../../ipc/index.ts'
import { storePerKey, tellFailure } from '../../store/index.ts'
import { openDocument } from '../documents/openDocuments.ts'
import { expectProjectResult } from '../projects/projectFailure.ts'
import { ProjectReading, useProjectReading } from '../projects/projectReading.ts'
import { ReadingProblem } from '../projects/ReadingProblem.tsx'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { Icon, IconButton } from '../ui/index.ts'

/**
 * One reading per project, so each place that asks for the same id shares the same list.
 */
const filesOf = storePerKey(
  (projectId) =>
    new ProjectReading<readonly ProjectAttachment[]>({
      read: async () => (await expectProjectResult(invoke('project:attachments', { projectId }))).attachments,
      follow: (onChange) =>
        onEvent((event) => {
          // An event without a project id is taken as meant for this project too, so it causes a
          // reload rather than a stale list.
          if (event.kind === 'project-updated' && (event.payload.projectId ?? projectId) === projectId) onChange()
        }),
    }),
)

/** The files that belong to a project. They lie among its own documents. Once the analysis is closed, the list stays. */
export function ProjectFiles({ project }: { project: Project }) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const canWrite = useCanWrite()
  const { id: projectId, analysisClosedAt } = project
  const files = filesOf(projectId)
  const { value = [], error } = useProjectReading(files)
  const mayChange = canWrite && analysisClosedAt === null
  // Dropping needs a path on this computer's disk, which a remote client does not offer. Removing
  // needs no path and stays possible there.
  const mayDrop = mayChange && !isRemoteClient
  const library = { projectFilesId: projectId }
  // An empty list is hidden from those who could not fill it, also while it is still loading. An
  // error keeps the section, because the button to try again is in it.
  if (value.length === 0 && !mayDrop && !error) return null

  // The order matters: the free name has to be known before the import, and the import has to be
  // finished before the attachment can state its size and point to its path.
  const add = async (file: File) => {
    const { name, type: contentType } = file
    const sourcePath = await getDroppedFilePath(file)
    if (sourcePath === undefined) throw new Error(t('documents.dropUnsupported'))
    // The names of all documents are taken, also of those that were removed from the list.
    const taken = new Set((await invoke('documents:list', library)).map((document) => document.name))
    // Only the path is made unique. A second "plan.pdf" is stored as "plan (2).pdf" but is still
    // listed as "plan.pdf".
    const path = findFreeName(name, taken)
    const { bytes: sizeBytes } = await invoke('documents:import', { ...library, sourcePath, path })
    // Browsers give an empty string for a type they do not know, so this has to be || and not ??.
    const attachment = { name, sizeBytes, contentType: contentType || 'application/octet-stream', storageKey: path }
    files.take((await expectProjectResult(invoke('project:attach', { projectId, ...attachment }))).attachments)
  }
  // Takes away the attachment record only. No call here deletes the document, which is why its
  // name stays taken.
  const remove = async (attachmentId: string) =>
    files.take((await expectProjectResult(invoke('project:detach', { projectId, attachmentId }))).attachments)
  const drop = {
    // Without this the browser would not allow a drop here, and onDrop would not run.
    onDragOver: (event: DragEvent) => event.preventDefault(),
    async onDrop(event: DragEvent) {
      event.preventDefault()
      // The files go one after another, because each add reads the taken names anew. Two files of
      // the same name in one drop would otherwise both find it free. A failure is told with the
      // name of its file.
      for (const file of event.dataTransfer.files) {
        await tellFailure(add(file), t('projectDocument.fileNotAdded', { name: file.name }))
      }
    },
  }
  // When dropping is not allowed, false is spread here, which adds no handlers.
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- files are dropped on it
    <section aria-label={t('projectDocument.files')} {...(mayDrop && drop)}>
      <h3 className="font-semibold">{t('projectDocument.files')}</h3>
      {error && <ReadingProblem error={error} onRetry={files.reload} className="mt-1" />}
      {mayDrop && value.length === 0 && <p className="mt-1 text-subtle">{t('projectDocument.filesHint')}</p>}
      <ul className="-mx-2 mt-1 text-interface">
        {value.map(({ id, name, sizeBytes, uploadedBy, createdAt, storageKey }) => (
          <li key={id} className="flex items-center gap-1 rounded-control hover:bg-fg/6">
            <button
              type="button"
              className="focus-ring flex min-h-control min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left"
              onClick={() => openDocument(workbench, { library, path: storageKey })}
            >
              <Icon icon={FileText} size="sm" className="text-subtle" />
              <span className="min-w-0 truncate">{showHiddenCharacters(name)}</span>
              <span className="ml-auto max-w-2/3 shrink-0 truncate text-secondary text-subtle tabular-nums">
                {t(uploadedBy ? 'projectDocument.fileAddedBy' : 'projectDocument.fileAdded', {
                  size: formatBytes(sizeBytes),
                  date: formatDay(createdAt),
                  name: uploadedBy,
                })}
              </span>
            </button>
            {mayChange && (
              <IconButton
                icon={X}
                size="sm"
                label={t('projectDocument.removeFile', { name })}
                onClick={() => void tellFailure(remove(id), t('projectDocument.fileNotRemoved', { name }))}
              />
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}

/**
 * Counts up from 2 until a name is free: with "a.pdf" and "a (2).pdf" taken, "a.pdf" becomes "a
 * (3).pdf". Names are compared exactly, including upper and lower case.
 */
function findFreeName(name: string, taken: ReadonlySet<string>): string {
  // Splits at the last dot, so "a.tar.gz" gives "a.tar" and ".gz". The stem needs at least one
  // character: ".env" does not match, the defaults apply, and its second copy is ".env (2)".
  const [, stem = name, extension = ''] = /^(.+)(\.[^.]*)$/.exec(name) ?? []
  let free = name
  for (let number = 2; taken.has(free); number++) free = `${stem} (${number})${extension}`
  return free
}
