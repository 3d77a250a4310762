/*
 * A modal that walks through folders listed over ipc and hands the chosen path to onSelect.
 * OpenFolderBrowser holds the current listing, and its requests go through run, which marks the
 * dialog busy, clears the old error and turns a failure into text. Listing draws one folder,
 * reports the next path through onOpen and moves the focus when the path changes. A browse that
 * fails leaves the earlier listing in place, so the person can go on from there.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { FolderListing } from '@loomdesk/ipc/areas/folder'
import { ChevronRight, CornerLeftUp, Folder, HardDrive, House } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { Button, cn, Icon, IconButton, InlineError, ListRow, Modal, Skeleton } from '../components/ui/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { invoke } from '../ipc/index.ts'
import { folderNameOf } from '../components/folders/index.ts'
import { useCapabilities } from '../store/index.ts'

export interface FolderBrowserProps {
  open: boolean
  onOpenChange(open: boolean): void
  /** Gets the chosen folder. The dialog closes when it succeeds, and shows why it failed. */
  onSelect(path: string): void | Promise<void>
  /**
   * Words a failure of browsing and of the system dialog too, not just one of onSelect.
   */
  errorMessage?(error: unknown): string
}

/** Lets the person walk to a folder on the machine where the agents work, which a phone cannot show by itself. */
export function FolderBrowser({ open, ...rest }: FolderBrowserProps) {
  // Nothing is mounted while closed, so each opening starts without the listing, error or busy
  // state of the last one.
  return open && <OpenFolderBrowser {...rest} />
}

function OpenFolderBrowser({ onOpenChange, onSelect, errorMessage = formatError }: Omit<FolderBrowserProps, 'open'>) {
  const { t } = useTranslation()
  const { selectFolderDialog } = useCapabilities()
  // Undefined until a first browse succeeds. Until then there is nothing to confirm, and an error
  // comes with a button to try again.
  const [listing, setListing] = useState<FolderListing>()
  // Starts as loading because the first render comes before the effect that sends the first
  // request.
  const [busy, setBusy] = useState<'loading' | 'saving' | 'systemDialog' | null>('loading')
  const [error, setError] = useState<string>()

  // A failure skips the remaining steps of work and becomes the message; busy is cleared either
  // way, which enables the buttons again.
  const run = async (kind: typeof busy, work: () => Promise<void>) => {
    setBusy(kind)
    setError(undefined)
    try {
      await work()
    } catch (failure) {
      setError(errorMessage(failure))
    } finally {
      setBusy(null)
    }
  }
  // Without a path, as at the start and on a retry, the key is left out of the request rather than
  // sent as undefined.
  const browse = (path?: string) =>
    run('loading', async () => setListing(await invoke('folder:browse', path === undefined ? {} : { path })))
  const askSystem = () =>
    run('systemDialog', async () => {
      const { canceled, path } = await invoke('system:selectFolder')
      // A folder picked in the system's dialog is only shown here and still has to be confirmed.
      // Cancelling keeps the present listing.
      if (!canceled && path) setListing(await invoke('folder:browse', { path }))
    })
  const confirm = () =>
    run('saving', async () => {
      if (!listing) return
      // Has to be awaited before the dialog closes: a rejection then jumps to the catch in run,
      // and the closing line is not reached.
      await onSelect(listing.path)
      onOpenChange(false)
    })

  // The dialog begins at the person's home.
  const begin = useRef(browse)
  // The ref holds the browse of the first render, so the effect needs no dependencies and does not
  // run again on later renders. An effect may return only a cleanup, so void drops the promise.
  useEffect(() => void begin.current(), [])

  return (
    <Modal
      open
      onOpenChange={onOpenChange}
      title={t('folderBrowser.title')}
      className="max-w-130"
      footer={
        <>
          {selectFolderDialog && (
            <Button variant="ghost" className="mr-auto" disabled={busy !== null} onClick={askSystem}>
              {t('folderBrowser.systemDialog')}
            </Button>
          )}
          <Button variant="secondary" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button disabled={!listing || busy !== null} onClick={confirm} className="max-w-full min-w-0 shrink">
            <span className="truncate">
              {listing ? t('folderBrowser.choose', { name: folderNameOf(listing.path) }) : t('common.loading')}
            </span>
          </Button>
        </>
      }
    >
      {listing ? (
        <Listing listing={listing} isLoading={busy === 'loading'} onOpen={browse} />
      ) : (
        !error && <Skeleton className="h-80" />
      )}
      {error && (
        <InlineError
          className="mt-3"
          action={
            !listing && (
              <Button size="sm" variant="secondary" onClick={() => browse()}>
                {t('common.retry')}
              </Button>
            )
          }
        >
          {error}
        </InlineError>
      )}
    </Modal>
  )
}

interface ListingProps {
  listing: FolderListing
  isLoading: boolean
  onOpen(path: string): void
}

function Listing({ listing: { path, parent, home, drives, folders }, isLoading, onOpen }: ListingProps) {
  const { t } = useTranslation()
  const list = useRef<HTMLUListElement>(null)
  // The folder shown before the present one, kept in a ref since changing it must not draw
  // anything.
  const previousPath = useRef(path)

  // Who walks by keyboard goes on where they came from, or at the first folder.
  useLayoutEffect(() => {
    const rows = [...list.current!.querySelectorAll<HTMLElement>('button')]
    // Going up from /home/ada/code to /home/ada finds the row of code. Going down finds no such
    // row, and the first one is taken.
    const origin = rows.find(({ dataset }) => dataset.path === previousPath.current)
    // Set only after the search above, which needs the old value.
    previousPath.current = path
    const row = origin ?? rows[0]
    // An empty folder has no row to focus. The list itself takes the focus then, so that its key
    // handler still hears the left arrow.
    if (row) row.focus()
    else list.current!.focus()
  }, [path])

  const followKeys = (event: KeyboardEvent) => {
    const rows = [...list.current!.querySelectorAll<HTMLElement>('button')]
    // This is -1 when the list itself has the focus. Down then gives row 0, up gives row 0 as
    // well, and right finds no row and opens nothing. In an empty list down asks for row -1, which
    // the optional call skips.
    const current = rows.indexOf(document.activeElement as HTMLElement)
    if (event.key === 'ArrowDown') rows[Math.min(current + 1, rows.length - 1)]?.focus()
    else if (event.key === 'ArrowUp') rows[Math.max(current - 1, 0)]?.focus()
    else if (event.key === 'ArrowRight') rows[current]?.click()
    else if (event.key === 'ArrowLeft' && parent !== null) onOpen(parent)
    else return
    // Reached only when an arrow key was handled, to keep the list from scrolling as well. Other
    // keys, and the left arrow where there is no parent, have returned and keep their usual
    // effect.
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
        {/* The end of a long path says more than its beginning. */}
        <span dir="rtl" className="min-w-0 flex-1 truncate px-1 text-left text-secondary text-muted">
          <bdi dir="ltr">{path}</bdi>
        </span>
      </div>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its buttons are what is pressed */}
      <ul
        ref={list}
        tabIndex={-1}
        aria-label={t('folderBrowser.foldersIn', { path })}
        aria-busy={isLoading}
        onKeyDown={followKeys}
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
        {folders.length === 0 && <li className="px-2 py-1 text-muted">{t('folderBrowser.empty')}</li>}
      </ul>
    </div>
  )
}
