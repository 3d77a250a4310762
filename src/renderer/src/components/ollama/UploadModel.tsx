/*
 * Takes a file by drop or from the folder browser and starts its upload to one server under a name
 * that can be edited. Both ways end in choose, which stores the path and suggests a name. The
 * first request does not allow replacing; if the answer names an installed model, a confirmation
 * sends the request again with replace set. Uploads under way come from useOllamaUploads and are
 * listed apart from the file that is being prepared, so another one can be chosen meanwhile.
 */
import { FileBox } from 'lucide-react'
import { useState, type SubmitEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { getDroppedFilePath, invoke } from '../../ipc/index.ts'
import { FolderBrowser } from '../folders/FolderBrowser.tsx'
import { Button, cn, ConfirmModal, Field, Icon, InlineError, Input, useAttempt } from '../ui/index.ts'
import { suggestModelName } from './modelNames.ts'
import { useOllamaUploads } from './ollamaServers.ts'
import { UploadRow } from './UploadRow.tsx'

/** Makes a model of a file of this computer. */
export function UploadModel({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const uploads = useOllamaUploads(providerId)
  // Set from the choice of a file until its upload is accepted. The name field and the submit
  // button exist only during that time.
  const [filePath, setFilePath] = useState<string>()
  const [name, setName] = useState('')
  const [isBrowsing, setBrowsing] = useState(false)
  const [isOver, setOver] = useState(false)
  /** The installed model that the new one would take the place of. */
  const [replaced, setReplaced] = useState<string>()
  // Shared by dropping and uploading, so a failure of either shows in the same place.
  const { isBusy, error, attempt } = useAttempt()

  // Replaces a name typed for an earlier file. For "/models/Letters.GGUF" the suggestion is
  // "letters".
  const choose = (path: string) => {
    setFilePath(path)
    setName(suggestModelName(path))
  }
  // Takes the first file of a drop and ignores the others.
  const takeDropped = (files: readonly File[]) =>
    attempt(async () => {
      // A drop without files, such as dragged text, leaves path undefined. That and an empty path
      // both end in the error below, which attempt catches for display.
      const path = files[0] && (await getDroppedFilePath(files[0]))
      if (!path) throw new Error(t('ollama.noDroppedPath'))
      choose(path)
    })
  const upload = (replace: boolean) =>
    attempt(async () => {
      // The assertion on filePath holds because the submit button is rendered only with a path,
      // and the path is kept while the confirmation is open.
      const { wouldReplace } = await invoke('ollama:upload', { providerId, filePath: filePath!, model: name, replace })
      // A name opens the confirmation, undefined leaves it closed.
      setReplaced(wouldReplace)
      // The path must survive while a replacement is being confirmed, since the second request
      // sends it again. Without a conflict, clearing it makes the form ready for the next file.
      if (wouldReplace === undefined) setFilePath(undefined)
    })
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    void upload(false)
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its button chooses a file as well
    <form
      noValidate
      autoComplete="off"
      onSubmit={submit}
      onDragOver={(event) => {
        // Browsers allow a drop only where dragover is cancelled. Without this, onDrop would not
        // run.
        event.preventDefault()
        setOver(true)
      }}
      onDragLeave={() => setOver(false)}
      onDrop={(event) => {
        // Keeps the browser from handling the file itself, for example by opening it in place of
        // the page.
        event.preventDefault()
        // A drop is not followed by dragleave, so the highlight has to be cleared here too.
        setOver(false)
        // Copied into an array right away, because the drag data can be read only while the event
        // is being handled and takeDropped continues asynchronously.
        void takeDropped([...event.dataTransfer.files])
      }}
      className="flex flex-col gap-4"
    >
      <div
        className={cn(
          'flex flex-col items-start gap-3 rounded-block border border-dashed border-border-strong p-4 transition-colors',
          isOver && 'border-accent bg-accent/10',
        )}
      >
        <p className="text-pretty text-muted">{t('ollama.uploadHint')}</p>
        {filePath !== undefined && (
          <p className="flex max-w-full items-start gap-2">
            <Icon icon={FileBox} className="mt-0.5 text-subtle" />
            <span className="min-w-0 wrap-anywhere">{filePath}</span>
          </p>
        )}
        <Button variant={filePath === undefined ? 'primary' : 'secondary'} onClick={() => setBrowsing(true)}>
          {t(filePath === undefined ? 'ollama.chooseFile' : 'ollama.chooseOtherFile')}
        </Button>
      </div>
      {filePath !== undefined && (
        <div className="flex flex-wrap items-end gap-2">
          <Field label={t('ollama.modelName')} className="min-w-0 flex-1 basis-60">
            <Input
              value={name}
              spellCheck={false}
              autoCapitalize="off"
              onChange={(event) => setName(event.target.value)}
            />
          </Field>
          <Button type="submit" disabled={isBusy || name.trim() === ''}>
            {t('ollama.beginUpload')}
          </Button>
        </div>
      )}
      {error && <InlineError>{error}</InlineError>}
      {uploads.length > 0 && (
        <ul
          aria-label={t('ollama.uploads')}
          className="divide-y divide-border rounded-block border border-border bg-surface px-4"
        >
          {uploads.map((progress) => (
            <li key={progress.model} className="py-3">
              <UploadRow upload={progress} providerId={providerId} />
            </li>
          ))}
        </ul>
      )}
      <FolderBrowser
        open={isBrowsing}
        onOpenChange={setBrowsing}
        title={t('ollama.chooseFile')}
        fileEnding=".gguf"
        onSelect={choose}
      />
      <ConfirmModal
        open={replaced !== undefined}
        onOpenChange={() => setReplaced(undefined)}
        destructive
        title={t('ollama.replaceTitle', { name: replaced })}
        description={t('ollama.replaceHint')}
        confirmLabel={t('ollama.replace')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void upload(true)}
      />
    </form>
  )
}
