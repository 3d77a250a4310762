/*
 * Puts together the tab strip, toolbar, page and downloads of one session's browser. What is shown
 * comes from the store behind `tabsOf`; most acts go out through `invoke` and leave no trace here,
 * so their effect is seen when that store changes. Only picking, the drawing and its saving are
 * local state. A dialog, a sign-in and a drawing lie over the page, and one capture handler
 * decides which of them Escape ends. A picked element or a finished drawing is passed on to the
 * message draft, and the person is taken to the message.
 */
import type { BrowserTab } from '@loomdesk/ipc/areas/browser'
import { MAIN_AGENT_KEY } from '@loomdesk/ipc/constants/browser'
import { Plus } from 'lucide-react'
import { useState, type KeyboardEvent } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { shortcutFromKeyboardEvent } from '../../contributions/keybindings.ts'
import { hasRoomForPanel } from '../../contributions/useIsPhone.ts'
import { useWorkspaceKeybindings } from '../../contributions/useWorkspaceKeybindings.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { focusComposer } from '../sessions/focusComposer.ts'
import { Button, ClosableTabs, IconButton, Spinner } from '../ui/index.ts'
import { addElement, sendMark } from './addToDraft.ts'
import { BrowserToolbar } from './BrowserToolbar.tsx'
import { DownloadList } from './DownloadList.tsx'
import { focusBrowser, focusPage, holdBrowser } from './focusBrowser.ts'
import { PageAnnotator } from './PageAnnotator.tsx'
import { PageQuestion, SignInQuestion } from './PageQuestion.tsx'
import { PageView } from './PageView.tsx'
import { isEmpty, tabsOf } from './sessionTabs.ts'

/** The browser of a session: its agents' tabs and the person's, which all of them can use. */
export function BrowserPane({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { ask, togglePanel } = useWorkbench()
  const { active: keybindings } = useWorkspaceKeybindings()
  const { tabs, crashedPages, downloads } = useStore(tabsOf(sessionId))
  const [isPicking, setPicking] = useState(false)
  /** The page on which the person draws, maybe behind another tab. */
  const [marked, setMarked] = useState<{ pngBase64: string; tabId: string; url: string }>()
  const [isSaving, setSaving] = useState(false)
  const tab = tabs.find(({ isVisible }) => isVisible)
  // A drawing made on one tab is hidden while another is in view and comes back with its own,
  // because `marked` is kept. With neither a drawing nor a tab the ids are both undefined and
  // match, but the result is still undefined.
  const frozen = marked?.tabId === tab?.tabId ? marked : undefined
  const run = (work: Promise<unknown>) => void tellFailure(work, t('browser.failed'))

  const goToMessage = () => {
    if (hasRoomForPanel()) focusComposer(sessionId)
    // On a phone the panel covers the message field.
    else togglePanel()
  }
  const navigate = async (url: string) => {
    // `browser:navigate` names the session and no tab, so with none open one has to be created
    // first.
    if (!tab) await invoke('browser:tabCreate', { sessionId })
    focusPage()
    await invoke('browser:navigate', { sessionId, url })
  }
  const openTab = async () => {
    await invoke('browser:tabCreate', { sessionId })
    focusBrowser()
  }
  const answer = (accept: boolean, text?: string) => run(invoke('browser:answerDialog', { sessionId, accept, text }))
  const stopPicking = () => invoke('browser:cancelPickElement', { sessionId })
  const pick = async () => {
    // The button is a toggle: a second click only asks for the end. The first call, still waiting,
    // clears `isPicking` in its `finally` once it settles.
    if (isPicking) {
      await stopPicking()
      return
    }
    setPicking(true)
    try {
      const element = await invoke('browser:pickElement', { sessionId })
      if (!element) return
      addElement(sessionId, element)
      goToMessage()
    } finally {
      setPicking(false)
    }
  }
  // Id and address are those of the tab at the click, and `send` passes on that address even when
  // the page has moved on since.
  const mark = async ({ tabId, url }: BrowserTab) =>
    setMarked({ ...(await invoke('browser:screenshot', { sessionId })), tabId, url })
  const send = async (pngBase64: string, url: string) => {
    setSaving(true)
    try {
      await sendMark(sessionId, pngBase64, url)
      // Cleared only after `sendMark` has succeeded: when it fails, the drawing stays open for
      // another try.
      setMarked(undefined)
      goToMessage()
    } finally {
      setSaving(false)
    }
  }
  const rename = async () => {
    const title = await ask({ title: t('browser.rename'), label: t('browser.ownTitle'), initialValue: tab!.title })
    // Only `null` ends the renaming without a call. An empty title is sent, which is also how
    // `onNameAfterPage` returns to the page's own.
    if (title !== null) await invoke('browser:tabRename', { sessionId, tabId: tab!.tabId, title })
  }
  const settleCrash = (reopen: boolean) => invoke('browser:settleCrash', { sessionId, reopen })
  const nameOf = (tab: BrowserTab) => (tab.hasOwnTitle || !isEmpty(tab) ? tab.title : t('browser.newTab'))
  const stopMarking = () => {
    setMarked(undefined)
    focusBrowser()
  }
  // A dialog goes first: the sign-in is held back until the dialog is gone, so the two are not
  // shown at once.
  const signInOrigin = tab?.dialog ? undefined : tab?.signInOrigin
  const signIn = (credentials?: { name: string; password: string }) =>
    run(invoke('browser:signIn', { sessionId, origin: signInOrigin!, credentials }))
  // Must cover the same cases as the chain in `leave`, whose last branch takes it for granted that
  // picking is all that is left.
  const takesEscape = [frozen, tab?.dialog, signInOrigin].some((open) => open !== undefined) || isPicking
  /** Every other key is for the page. */
  const leave = (event: KeyboardEvent) => {
    // One Escape ends one thing, in this order: with a drawing over a dialog, the first ends the
    // drawing and the second answers the dialog. An alert is accepted, any other dialog declined.
    // As this runs in the capture phase, the key does not reach the handlers further in, such as
    // that of the address field, which would drop what was typed.
    if (event.key === 'Escape' && takesEscape) {
      event.stopPropagation()
      if (frozen) stopMarking()
      else if (tab?.dialog) answer(tab.dialog.type === 'alert')
      else if (signInOrigin !== undefined) signIn()
      else run(stopPicking())
      return
    }
    // Without a `browser` keybinding every other key passes through. The one that matches leads
    // back to the message field and is kept from the page.
    if (!keybindings.browser || shortcutFromKeyboardEvent(event.nativeEvent) !== keybindings.browser) return
    event.preventDefault()
    event.stopPropagation()
    focusComposer(sessionId)
  }

  return (
    <div
      ref={holdBrowser}
      data-browser
      data-global-shortcuts-disabled={takesEscape || undefined}
      className="flex h-full flex-col bg-canvas"
      onKeyDownCapture={leave}
    >
      <ClosableTabs
        label={t('browser.tabs')}
        tabs={tabs.map((one) => ({ id: one.tabId, name: nameOf(one), title: one.url, mark: <TabMark tab={one} /> }))}
        active={tab?.tabId}
        nameClosing={(title) => t('browser.closeTab', { title })}
        onChoose={(tabId) => run(invoke('browser:tabSelect', { sessionId, tabId }))}
        onClose={(tabId) => run(invoke('browser:tabClose', { sessionId, tabId }))}
      >
        <IconButton icon={Plus} label={t('browser.newTab')} onClick={() => run(openTab())} />
      </ClosableTabs>
      <BrowserToolbar
        tab={tab}
        isPicking={isPicking}
        onNavigate={(url) => run(navigate(url))}
        onStep={(step) => run(invoke(`browser:${step}`, { sessionId }))}
        onPick={() => void tellFailure(pick(), t('browser.pickFailed'))}
        onMark={() => void tellFailure(mark(tab!), t('browser.markCaptureFailed'))}
        onResize={(size) => run(invoke('browser:setSize', { sessionId, size }))}
        onRename={() => run(rename())}
        onNameAfterPage={() => run(invoke('browser:tabRename', { sessionId, tabId: tab!.tabId, title: '' }))}
      />
      <div className="relative min-h-0 flex-1">
        {tab ? (
          <PageView sessionId={sessionId} tab={tab} />
        ) : (
          <p className="p-4 text-pretty text-muted">{t('browser.empty')}</p>
        )}
        {tab?.dialog && (
          <PageQuestion dialog={tab.dialog} host={URL.parse(tab.url)?.host || tab.title} onAnswer={answer} />
        )}
        {signInOrigin !== undefined && <SignInQuestion key={signInOrigin} origin={signInOrigin} onAnswer={signIn} />}
        {frozen !== undefined && (
          <PageAnnotator
            pngBase64={frozen.pngBase64}
            isSaving={isSaving}
            onSend={(png) => void tellFailure(send(png, frozen.url), t('browser.markSaveFailed'))}
            onClose={stopMarking}
          />
        )}
      </div>
      {crashedPages > 0 && (
        <div role="alert" className="flex items-center gap-2 border-t border-border px-3 py-1">
          <span className="min-w-0 flex-1">{t('browser.crashed', { count: crashedPages })}</span>
          <Button size="sm" variant="ghost" onClick={() => run(settleCrash(false))}>
            {t('browser.forget')}
          </Button>
          <Button size="sm" variant="secondary" onClick={() => run(settleCrash(true))}>
            {t('browser.reopen')}
          </Button>
        </div>
      )}
      <DownloadList sessionId={sessionId} downloads={downloads} />
    </div>
  )
}

/** Shows the agent that a tab belongs to, and whether its page loads. */
function TabMark({ tab: { loading, ownerAgentKey } }: { tab: BrowserTab }) {
  // Only the part after the last `__` is shown: `a__b__c` gives `c`, and a key without `__` is
  // shown whole. Tabs of the main agent carry no name.
  const owner = ownerAgentKey === MAIN_AGENT_KEY ? '' : ownerAgentKey.split('__').at(-1)
  return (
    <>
      {owner && <span className="truncate text-meta text-subtle">{owner}</span>}
      {loading && <Spinner />}
    </>
  )
}
