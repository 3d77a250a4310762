/*
 * Edits the list of files attached to a task, by typing with suggestions or by dropping. The list
 * belongs to the parent: each change builds a new array and hands it to `onChange`, while typed
 * text and error live here. Both ways of adding end in `take`, which checks a path, brings it to
 * its normal form and refuses duplicates. Pictures are loaded one by one, apart from the list.
 */
import { FileText, X } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import {
  attachmentPathProblem,
  normalizeAttachmentPath,
  toProjectRelative,
} from '../../../../shared/plans/attachmentPath.ts'
import { isImageAttachment } from '../../../../shared/plans/itemPictures.ts'
import { useTranslation } from '../../i18n/index.ts'
import { getDroppedFilePath, invoke, isRemoteClient } from '../../ipc/index.ts'
import { type FilePlace, useFoundFiles } from '../files/useFoundFiles.ts'
import { useSession } from '../sessions/index.ts'
import { Field, Icon, IconButton, Input } from '../ui/index.ts'

interface AttachmentsEditorProps {
  place: FilePlace
  /** Paths in that place. */
  attachments: readonly string[]
  /**
   * Receives the whole new list, not just what has changed.
   */
  onChange(attachments: string[]): void
}

/** The files that whoever runs the task has to read. They stay where they are. */
export function AttachmentsEditor({ place, attachments, onChange }: AttachmentsEditorProps) {
  const { t } = useTranslation()
  const listId = useId()
  const [typed, setTyped] = useState('')
  const [error, setError] = useState<string>()
  const found = useFoundFiles(place, typed, 8) ?? []
  // A hook has to run on every render, so a place without a session passes `null` instead of
  // skipping the call.
  const session = useSession('sessionId' in place ? place.sessionId : null)
  // The person sees the files in the project's own folder, and the session may work in a copy.
  const folders =
    'folder' in place
      ? [place.folder]
      : [session?.projectPath, session?.worktreePath].filter((one) => one !== undefined)

  /** Adds a path to the list, or answers what is wrong with it. */
  const take = (path: string, list: string[]): string | undefined => {
    const problem = attachmentPathProblem(path)
    if (problem) return t(`taskDetails.attachmentError.${problem}`, { path })
    // Duplicates are compared in the normal form, the one that is stored, so two spellings of a
    // path do not both get in.
    const normal = normalizeAttachmentPath(path)
    if (list.includes(normal)) return t('taskDetails.attachmentError.duplicate', { path: normal })
    // This changes the caller's array, so callers pass a copy and never the `attachments` of the
    // props.
    list.push(normal)
    return undefined
  }
  const add = (path: string) => {
    const list = [...attachments]
    const problem = take(path, list)
    // This also clears an earlier error when the path is fine. With a problem the typed text
    // stays, ready to be corrected.
    setError(problem)
    if (problem) return
    setTyped('')
    onChange(list)
  }
  const takeDropped = async (files: readonly File[]) => {
    if (isRemoteClient) {
      setError(t('taskDetails.attachmentError.dropUnsupported'))
      return
    }
    // One copy serves all dropped files, so a file is also compared with those dropped along with
    // it.
    const list = [...attachments]
    const problems: (string | undefined)[] = []
    for (const file of files) {
      const whole = await getDroppedFilePath(file)
      // Folders that do not contain the file yield nothing, and the first match wins. With `/work`
      // and the copy `/copy`, the file `/copy/a.ts` is found through the second folder.
      const [path] = folders.flatMap((folder) => toProjectRelative(folder, whole ?? '') ?? [])
      if (whole === undefined) problems.push(t('taskDetails.attachmentError.noPath', { name: file.name }))
      else if (path === undefined) problems.push(t('taskDetails.attachmentError.outside', { path: whole }))
      else problems.push(take(path, list))
    }
    // Good files are kept even if others fail: of three files with one outside the project, two
    // are added and the message names the third. Only the first problem is shown.
    setError(problems.find((problem) => problem !== undefined))
    if (list.length > attachments.length) onChange(list)
  }

  return (
    <div
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // The message below this dialog must not take them.
        event.preventDefault()
        void takeDropped([...event.dataTransfer.files])
      }}
    >
      <Field label={t('taskDetails.attachments')} hint={t('taskDetails.attachmentsHint')} error={error}>
        {attachments.length > 0 && (
          <ul className="flex flex-col">
            {attachments.map((path) => (
              <li key={path} className="flex min-h-control items-center gap-2">
                {isImageAttachment(path) ? (
                  <Picture place={place} path={path} />
                ) : (
                  <Icon icon={FileText} size="sm" className="mx-1.25 text-subtle" />
                )}
                <span title={path} className="min-w-0 flex-1 truncate font-mono">
                  {path}
                </span>
                <IconButton
                  icon={X}
                  size="sm"
                  label={t('taskDetails.removeAttachment', { path })}
                  onClick={() => onChange(attachments.filter((other) => other !== path))}
                />
              </li>
            ))}
          </ul>
        )}
        <Input
          list={listId}
          placeholder={t('taskDetails.attachmentPlaceholder')}
          autoComplete="off"
          spellCheck={false}
          value={typed}
          onChange={({ target }) => {
            setError(undefined)
            setTyped(target.value)
          }}
          onKeyDown={(event) => {
            // During composition, as with Japanese input, Enter confirms the characters and must
            // not add a path yet.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
            // Otherwise Enter could submit a form around this field.
            event.preventDefault()
            add(typed)
          }}
          onBlur={() => typed.trim() !== '' && add(typed)}
        />
      </Field>
      <datalist id={listId}>
        {found.map((path) => (
          <option key={path} value={path}>
            {path}
          </option>
        ))}
      </datalist>
    </div>
  )
}

/** A small picture of the attachment. Nothing when it cannot be shown, since the path says enough. */
function Picture({ place, path }: { place: FilePlace; path: string }) {
  const [url, setUrl] = useState<string>()
  // The parent may pass a new but equal object on each render. As a string the place is compared
  // by its content, so the picture is not loaded again each time.
  const key = JSON.stringify(place)
  useEffect(() => {
    let isCurrent = true
    // A failure is swallowed on purpose, and the file icon simply stays.
    invoke('fs:readAttachment', { ...(JSON.parse(key) as FilePlace), path }).then(
      ({ dataUrl }) => isCurrent && setUrl(dataUrl),
      () => {},
    )
    // An answer that arrives after the path has changed or the line is gone must not set an
    // outdated picture.
    return () => {
      isCurrent = false
    }
  }, [key, path])
  return url ? (
    <img src={url} alt="" className="size-6 rounded-control border border-border object-cover" />
  ) : (
    <Icon icon={FileText} size="sm" className="mx-1.25 text-subtle" />
  )
}
