/*
 * Draws the row of controls over the page and reports each use through the handlers in its props,
 * without calling the main process itself. The address field keeps its own draft of what is typed
 * and turns it into an address on submit. The size menu translates between the names in `sizes`
 * and the width and height that a tab carries.
 */
import type { BrowserTab, PageSize } from '@loomdesk/ipc/areas/browser'
import { ArrowLeft, ArrowRight, EllipsisVertical, MousePointerClick, PenLine, RotateCw } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import {
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
  Input,
} from '../ui/index.ts'
import { isEmpty } from './sessionTabs.ts'
import { readTypedAddress } from './typedAddress.ts'

/**
 * The keys double as the values of the radio items, and `findSize` looks an entry up by width and
 * height, so no two entries may share both.
 */
const sizes = {
  desktop: { width: 1280, height: 800, label: 'browser.viewportDesktop' },
  tablet: { width: 768, height: 1024, label: 'browser.viewportTablet' },
  mobile: { width: 375, height: 812, label: 'browser.viewportMobile' },
} as const

export interface BrowserToolbarProps {
  /** The one in view. Without it, an address opens the first. */
  tab: BrowserTab | undefined
  isPicking: boolean
  onNavigate(url: string): void
  onStep(step: 'goBack' | 'goForward' | 'reload'): void
  onPick(): void
  onMark(): void
  /** Without a size, the page follows the panel. */
  onResize(size: PageSize | undefined): void
  onRename(): void
  onNameAfterPage(): void
}

export function BrowserToolbar({ tab, isPicking, ...on }: BrowserToolbarProps) {
  const { t } = useTranslation()
  // An empty tab shows an empty field rather than its address, and the same value disables reload,
  // picking and drawing.
  const url = tab && !isEmpty(tab) ? tab.url : ''
  return (
    <div className="flex h-11 shrink-0 items-center gap-1 border-b border-border px-3">
      <IconButton
        icon={ArrowLeft}
        label={t('browser.back')}
        disabled={!tab?.canGoBack}
        onClick={() => on.onStep('goBack')}
      />
      <IconButton
        icon={ArrowRight}
        label={t('browser.forward')}
        disabled={!tab?.canGoForward}
        onClick={() => on.onStep('goForward')}
      />
      <IconButton icon={RotateCw} label={t('browser.reload')} disabled={!url} onClick={() => on.onStep('reload')} />
      <AddressField key={tab?.tabId} url={url} isLoading={tab?.loading === true} onNavigate={on.onNavigate} />
      <IconButton
        icon={MousePointerClick}
        label={t(isPicking ? 'browser.pickCancel' : 'browser.pick')}
        aria-pressed={isPicking}
        className={cn(isPicking && 'bg-fg/10 text-fg')}
        disabled={!url}
        onClick={on.onPick}
      />
      <IconButton icon={PenLine} label={t('browser.mark')} disabled={!url} onClick={on.onMark} />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon={EllipsisVertical} label={t('browser.more')} disabled={!tab} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuLabel>{t('browser.viewport')}</DropdownMenuLabel>
          <DropdownMenuRadioGroup
            value={findSize(tab?.fixedSize)}
            onValueChange={(name) => {
              // `panel` is not a key of `sizes`, so `?? {}` leaves both undefined and no size is
              // sent; `mobile` sends 375 × 812.
              const { width, height } = sizes[name as keyof typeof sizes] ?? {}
              on.onResize(width && height ? { width, height } : undefined)
            }}
          >
            <DropdownMenuRadioItem value="panel">{t('browser.viewportPanel')}</DropdownMenuRadioItem>
            {Object.entries(sizes).map(([name, { width, height, label }]) => (
              <DropdownMenuRadioItem key={name} value={name} description={`${width} × ${height}`}>
                {t(label)}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
          <DropdownMenuSeparator />
          <DropdownMenuItem asks onSelect={on.onRename}>
            {t('browser.rename')}
          </DropdownMenuItem>
          {tab?.hasOwnTitle && (
            <DropdownMenuItem onSelect={on.onNameAfterPage}>{t('browser.pageTitle')}</DropdownMenuItem>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}

interface AddressFieldProps {
  url: string
  isLoading: boolean
  onNavigate(url: string): void
}

/**
 * The toolbar gives it the tab's id as `key`, so it starts afresh with each tab and a half-typed
 * address does not go over to another one.
 */
function AddressField({ url, isLoading, onNavigate }: AddressFieldProps) {
  const { t } = useTranslation()
  /** Undefined as long as the field shows where the page is. */
  const [typed, setTyped] = useState<string>()
  const [isEditing, setEditing] = useState(false)
  const [last, setLast] = useState({ url, isLoading })
  // Sets state while rendering, which React allows for a component's own state; `setLast` makes
  // the next pass equal, so this ends. When only `isLoading` goes from false to true, `typed` is
  // left alone, and a submitted address stays in view until the load is over.
  if (url !== last.url || isLoading !== last.isLoading) {
    setLast({ url, isLoading })
    // Shows the real address again when the page has changed or loading has ended, unless the person is typing.
    if (!isEditing && (url !== last.url || !isLoading)) setTyped(undefined)
  }
  return (
    <form
      className="min-w-0 flex-1"
      onSubmit={(event) => {
        event.preventDefault()
        // Submitting without having typed sends the shown address again; blank input sends
        // nothing.
        const address = (typed ?? url).trim()
        if (address) onNavigate(readTypedAddress(address))
      }}
    >
      <Input
        data-autofocus={url ? undefined : true}
        data-global-shortcuts
        aria-label={t('browser.address')}
        placeholder={t('browser.address')}
        autoComplete="off"
        spellCheck={false}
        value={typed ?? url}
        onChange={(event) => setTyped(event.target.value)}
        onFocus={(event) => {
          // With everything selected, the first key replaces the whole address.
          event.target.select()
          setEditing(true)
        }}
        onBlur={() => setEditing(false)}
        onKeyDown={(event) => {
          // The field keeps the focus and shows the page's address again, including one that
          // arrived during the typing.
          if (event.key === 'Escape') setTyped(undefined)
        }}
      />
    </form>
  )
}

/**
 * Both sides must match: 768 × 1024 gives `tablet`, while 768 × 800 gives `panel`. Without a size,
 * `size?.width` is undefined and equals no width, so `size.height` is not read and the answer is
 * `panel` too.
 */
function findSize(size: PageSize | undefined): string {
  const found = Object.entries(sizes).find(([, { width, height }]) => width === size?.width && height === size.height)
  return found?.[0] ?? 'panel'
}
