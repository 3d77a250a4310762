import { formatError } from '@loomdesk/engine-shared/browser'
import type { FolderListing } from '@loomdesk/ipc/areas/folder'
import { ChevronRight, CornerLeftUp, FileBox, Folder, HardDrive, House } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { Button, cn, Icon, IconButton, InlineError, Input, ListRow, Modal, Skeleton } from '../ui/index.ts'
import { formatBytes } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useCapabilities } from '../../store/index.ts'
import { folderNameOf } from './paths.ts'
import { useFolders } from './folders.ts'

export interface FolderBrowserProps {
  open: boolean
  onOpenChange(open: boolean): void
  /** Gets the chosen folder, or the file. The dialog closes when it succeeds, and shows why it failed. */
  onSelect(path: string): void | Promise<void>
  errorMessage?(error: unknown): string
  title?: string
  /** The person chooses a file with this ending, such as ".gguf", and no folder. */
  fileEnding?: string
  /** More to choose, below the folders. */
  children?: ReactNode
  /** May send the focus on. */
  onCloseAutoFocus?(event: Event): void
}

/** Lets the person walk to a folder on the machine where the agents work, which a phone cannot show by itself. */
export function FolderBrowser({ open, ...rest }: FolderBrowserProps) {
  const { folders, loading } = useFolders()
  return open && !loading && <OpenFolderBrowser lastFolder={folders.at(-1)?.path} {...rest} />
}

interface OpenFolderBrowserProps extends Omit<FolderBrowserProps, 'open'> {
  lastFolder: string | undefined
}

function OpenFolderBrowser(props: OpenFolderBrowserProps) {
  const { t } = useTranslation()
  const { lastFolder, onOpenChange, onSelect, errorMessage = formatError, title, children, onCloseAutoFocus } = props
  const { fileEnding } = props
  const { selectFolderDialog } = useCapabilities()
  const [listing, setListing] = useState<FolderListing>()
  /** What the person has written in place of the path, until it is opened. */
  const [typed, setTyped] = useState<string>()
  const [busy, setBusy] = useState<'loading' | 'saving' | 'systemDialog' | null>('loading')
  const [error, setError] = useState<string>()

  const attempts = useRef(0)
  const run = async (kind: typeof busy, work: (show: (next: FolderListing) => void) => Promise<void>) => {
    // The loading of a folder can be interrupted by the next one, the saving of a choice cannot.
    if (busy === 'saving') return
    const attempt = ++attempts.current
    const ifLatest = (change: () => void) => attempt === attempts.current && change()
    setBusy(kind)
    setError(undefined)
    try {
      await work((next) =>
        ifLatest(() => {
          setListing(next)
          setTyped(undefined)
        }),
      )
    } catch (failure) {
      ifLatest(() => setError(errorMessage(failure)))
    } finally {
      ifLatest(() => setBusy(null))
    }
  }
  const list = (path?: string) => invoke('folder:browse', { path, fileEnding })
  const browse = (path?: string) => run('loading', async (show) => show(await list(path)))
  const askSystem = () =>
    run('systemDialog', async (show) => {
      const { canceled, path } = await invoke('system:selectFolder')
      if (!canceled && path) show(await list(path))
    })
  const confirm = () =>
    run('saving', async (show) => {
      if (!listing) return
      const target = typed === undefined ? listing : await list(resolveTyped(typed, listing))
      show(target)
      await onSelect(target.path)
      onOpenChange(false)
    })
  const chooseFile = (path: string) =>
    run('saving', async () => {
      await onSelect(path)
      onOpenChange(false)
    })
  const open = (path: string) =>
    fileEnding !== undefined && path.toLowerCase().endsWith(fileEnding) ? chooseFile(path) : browse(path)
  const chosen = typed?.trim() || listing?.path

  // Projects stand side by side. Where that place is gone or not open to this device, the dialog begins at home.
  const begin = useRef(() =>
    run('loading', async (show) => {
      // Only for folders: files to choose may lie anywhere.
      const first = fileEnding === undefined && lastFolder
      const beside = first && (await list(`${first}/..`).catch(() => undefined))
      show(beside || (await list()))
    }),
  )
  useEffect(() => void begin.current(), [])

  return (
    <Modal
      onCloseAutoFocus={onCloseAutoFocus}
      open
      onOpenChange={onOpenChange}
      title={title ?? t('folderBrowser.title')}
      className="max-w-130"
      footer={
        <>
          {selectFolderDialog && fileEnding === undefined && (
            <Button variant="ghost" className="mr-auto" disabled={busy !== null} onClick={askSystem}>
              {t('folderBrowser.systemDialog')}
            </Button>
          )}
          <Button variant="secondary" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          {/* A file is chosen with a click on it. */}
          {fileEnding === undefined && (
            <Button disabled={!listing || busy !== null} onClick={confirm} className="max-w-full min-w-0 shrink">
              <span className="truncate">
                {chosen ? t('folderBrowser.choose', { name: folderNameOf(chosen) }) : t('common.loading')}
              </span>
            </Button>
          )}
        </>
      }
    >
      {listing ? (
        <Listing
          listing={listing}
          firstPath={lastFolder}
          typed={typed}
          isLoading={busy === 'loading'}
          onType={setTyped}
          onOpen={open}
          onConfirm={() => fileEnding === undefined && confirm()}
        />
      ) : (
        !error && <Skeleton className="h-80" />
      )}
      {children}
      {error && (
        <InlineError className="mt-3" onRetry={listing ? undefined : () => browse()}>
          {error}
        </InlineError>
      )}
    </Modal>
  )
}

/** People also write where they want to go from here, or from their home, and systems copy paths in quotes. */
function resolveTyped(typed: string, { path, home }: FolderListing): string {
  const text = typed.trim().replace(/^(["'])(.*)\1$/, '$2')
  if (/^~(?=$|[\\/])/.test(text)) return home + text.slice(1)
  return /^([\\/]|[a-z]:)/i.test(text) ? text : `${path}/${text}`
}

interface ListingProps {
  listing: FolderListing
  /** The path of the folder where the keyboard begins, if it is in the list. */
  firstPath: string | undefined
  typed: string | undefined
  isLoading: boolean
  onType(text: string): void
  onOpen(path: string): void
  onConfirm(): void
}

function Listing({ listing, firstPath, typed, isLoading, onType, onOpen, onConfirm }: ListingProps) {
  const { path, parent, home, drives, folders, files } = listing
  const { t } = useTranslation()
  const list = useRef<HTMLUListElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const previousPath = useRef(firstPath ?? path)

  // Who walks by keyboard goes on where they came from, or at the first folder.
  useLayoutEffect(() => {
    // The end of a long path says more than its beginning.
    field.current!.scrollLeft = field.current!.scrollWidth
    if (document.activeElement === field.current) return
    const rows = [...list.current!.querySelectorAll<HTMLElement>('button')]
    const origin = rows.find(({ dataset }) => dataset.path === previousPath.current)
    previousPath.current = path
    const row = origin ?? rows[0]
    if (row) row.focus()
    else list.current!.focus()
  }, [path])

  const followKeys = (event: KeyboardEvent) => {
    const rows = [...list.current!.querySelectorAll<HTMLElement>('button')]
    const current = rows.indexOf(document.activeElement as HTMLElement)
    if (event.key === 'ArrowDown') rows[Math.min(current + 1, rows.length - 1)]?.focus()
    else if (event.key === 'ArrowUp') rows[Math.max(current - 1, 0)]?.focus()
    else if (event.key === 'ArrowRight') rows[current]?.click()
    else if (event.key === 'ArrowLeft' && parent !== null) onOpen(parent)
    else if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey) {
      const begins = ({ textContent }: HTMLElement) => sameLetter(textContent[0], event.key)
      const next = rows.slice(current + 1).find(begins) ?? rows.find(begins)
      next?.focus()
    } else return
    event.preventDefault()
  }

  return (
    <div className="rounded-block border border-border">
      <div className="flex items-center gap-1 border-b border-border p-1">
        <IconButton
          icon={CornerLeftUp}
          label={t('folderBrowser.up')}
          disabled={parent === null}
          onClick={() => parent !== null && onOpen(parent)}
        />
        <IconButton icon={House} label={t('folderBrowser.home')} onClick={() => onOpen(home)} />
        {drives.length > 1 &&
          drives.map((drive) => (
            <Button key={drive} variant="ghost" onClick={() => onOpen(drive)}>
              <Icon icon={HardDrive} />
              {drive}
            </Button>
          ))}
        <Input
          ref={field}
          aria-label={t('folderBrowser.path')}
          value={typed ?? path}
          spellCheck={false}
          autoCapitalize="off"
          onChange={(event) => onType(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
            if (typed === undefined) onConfirm()
            else onOpen(resolveTyped(typed, listing))
          }}
          className="flex-1"
        />
      </div>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its buttons are what is pressed */}
      <ul
        ref={list}
        tabIndex={-1}
        aria-label={t('folderBrowser.foldersIn', { path })}
        aria-busy={isLoading}
        onKeyDown={followKeys}
        // By the second half of a double click, folders of the opened one may lie under the pointer.
        onClickCapture={(event) => event.detail > 1 && event.stopPropagation()}
        className={cn('h-72 overflow-y-auto p-1 transition-opacity outline-none', isLoading && 'opacity-60')}
      >
        {folders.map((folder) => (
          <li key={folder.path}>
            <ListRow data-path={folder.path} onClick={() => onOpen(folder.path)}>
              <Icon icon={Folder} className="text-subtle" />
              <span className="min-w-0 flex-1 truncate">{folder.name}</span>
              <Icon icon={ChevronRight} size="sm" className="text-subtle" />
            </ListRow>
          </li>
        ))}
        {files?.map((file) => (
          <li key={file.path}>
            <ListRow data-path={file.path} onClick={() => onOpen(file.path)}>
              <Icon icon={FileBox} className="text-subtle" />
              <span className="min-w-0 flex-1 truncate">{file.name}</span>
              <span className="text-secondary text-muted tabular-nums">{formatBytes(file.sizeBytes)}</span>
            </ListRow>
          </li>
        ))}
        {folders.length === 0 && !files?.length && typed === undefined && (
          <li className="px-2 py-1 text-muted">{t(files ? 'folderBrowser.noFiles' : 'folderBrowser.empty')}</li>
        )}
      </ul>
    </div>
  )
}

/** Accents and capitals make no difference. */
function sameLetter(a: string | undefined, b: string): boolean {
  return a !== undefined && a.localeCompare(b, undefined, { sensitivity: 'base' }) === 0
}
