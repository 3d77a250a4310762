import { z } from 'zod'
import { channel, LOCAL, SessionInput, type ChannelArea } from '../contract.ts'

/** A page of the built-in browser. Each belongs to one agent, and the person uses them all. */
export interface BrowserTab {
  tabId: string
  url: string
  title: string
  /** A person has given it. */
  hasOwnTitle: boolean
  loading: boolean
  /** "main" for the session's own agent, otherwise the sub-agent's session. */
  ownerAgentKey: string
  /** The one in view. */
  isVisible: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** The size that the person has given to the page. Otherwise it has that of the panel. */
  fixedSize?: PageSize
  /** What the page asks or says. It stands still until somebody answers. */
  dialog?: PageDialog
  /** A server or proxy that wants a name and a password of the person, such as "https://example.com". */
  signInOrigin?: string
}

export interface PageSize {
  width: number
  height: number
}

export interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  message: string
  defaultPrompt: string
}

/** The tabs of a session, and how many pages have crashed that the person may want back. */
export interface BrowserTabs {
  tabs: BrowserTab[]
  crashedPages: number
}

/** A file that a page brings, until the person keeps it or not. */
export interface BrowserDownload {
  downloadId: string
  name: string
  state: 'coming' | 'here' | 'broken'
  /** How much of it has come, where that is known. */
  percent?: number
}

/** What stands in a field that opens a list or a calendar. The window shows these, as a page in a picture cannot. */
export interface PageField {
  /** "select", or the type of an input such as "date". */
  type: string
  bounds: PageSize & { x: number; y: number }
  /** Of an input. */
  value: string
  min: string
  max: string
  step: string
  /** Of a list. */
  options: { label: string; group: string; isDisabled: boolean; isChosen: boolean }[]
}

/** What the window has to do after an input, besides showing the next picture. */
export interface PageReaction {
  /** The pointer's shape, as in CSS. */
  cursor?: string
  field?: PageField
}

/** Pages lie on this machine, and show what the person has signed in to. */
const inWindow = { permission: LOCAL, remote: 'local-only' } as const

const TabInput = SessionInput.extend({ tabId: z.string().min(1) })
/** Megabytes are long, and a closer check takes seconds for them. */
const picture = z.string().regex(/^[\w+/]+=*$/)
const length = z.number().positive().max(10_000)
const Size = z.strictObject({ width: length, height: length })

/** In pixels of the page. The bits of `modifiers` are Alt, Ctrl, Meta and Shift. */
const MouseInput = z.strictObject({
  type: z.enum(['mousePressed', 'mouseReleased', 'mouseMoved', 'mouseWheel']),
  x: z.number(),
  y: z.number(),
  modifiers: z.number().int(),
  button: z.enum(['none', 'left', 'middle', 'right', 'back', 'forward']),
  buttons: z.number().int(),
  clickCount: z.number().int(),
  deltaX: z.number().default(0),
  deltaY: z.number().default(0),
})
const KeyInput = z.strictObject({
  type: z.enum(['keyDown', 'rawKeyDown', 'keyUp']),
  key: z.string(),
  code: z.string(),
  windowsVirtualKeyCode: z.number().int(),
  modifiers: z.number().int(),
  location: z.number().int(),
  autoRepeat: z.boolean(),
  text: z.string().optional(),
  /** What a Mac does with the keys, such as "selectAll". */
  commands: z.array(z.string()).optional(),
})

export type PageMouseInput = z.input<typeof MouseInput>
export type PageKeyInput = z.input<typeof KeyInput>

export const browserChannels = {
  /** From now on the window gets pictures of the tab in view. Another session gets none any more. */
  'browser:attach': channel(inWindow, SessionInput).answers<void>(),
  /** Without a session, whichever has it: a new page shows none. */
  'browser:detach': channel(inWindow, SessionInput.partial()).answers<void>(),
  /** The next picture comes once the last one is drawn. */
  'browser:drawn': channel(inWindow, SessionInput).answers<void>(),
  /** Where the page lies in the window. The tab in view gets this size. */
  'browser:setBounds': channel(
    inWindow,
    SessionInput.extend({ x: z.number(), y: z.number(), ...Size.shape }),
  ).answers<void>(),
  /** Without a size, the tab in view follows the panel again. */
  'browser:setSize': channel(inWindow, SessionInput.extend({ size: Size.optional() })).answers<void>(),

  'browser:tabList': channel(inWindow, SessionInput).answers<BrowserTabs>(),
  'browser:tabCreate': channel(inWindow, SessionInput).answers<{ tabId: string }>(),
  'browser:tabSelect': channel(inWindow, TabInput).answers<void>(),
  'browser:tabClose': channel(inWindow, TabInput).answers<void>(),
  /** Opens the crashed pages again, each for its agent, or forgets them. */
  'browser:settleCrash': channel(inWindow, SessionInput.extend({ reopen: z.boolean() })).answers<void>(),
  /** An empty title gives the tab that of its page again. */
  'browser:tabRename': channel(inWindow, TabInput.extend({ title: z.string().max(200) })).answers<void>(),

  // These act on the tab in view, whoever it belongs to.
  /** Opens a tab where there is none. */
  'browser:navigate': channel(inWindow, SessionInput.extend({ url: z.string().min(1) })).answers<void>(),
  'browser:goBack': channel(inWindow, SessionInput).answers<void>(),
  'browser:goForward': channel(inWindow, SessionInput).answers<void>(),
  'browser:reload': channel(inWindow, SessionInput).answers<void>(),
  'browser:answerDialog': channel(
    inWindow,
    SessionInput.extend({ accept: z.boolean(), text: z.string().optional() }),
  ).answers<void>(),
  /** Only the named server gets the credentials. Without any, it decides what strangers get to see. */
  'browser:signIn': channel(
    inWindow,
    SessionInput.extend({
      origin: z.string(),
      credentials: z.strictObject({ name: z.string(), password: z.string() }).optional(),
    }),
  ).answers<void>(),
  /** Lets the person point at something. Null if they did not. */
  'browser:pickElement': channel(inWindow, SessionInput).answers<{ ref: string; description: string } | null>(),
  'browser:cancelPickElement': channel(inWindow, SessionInput).answers<void>(),
  'browser:screenshot': channel(inWindow, SessionInput).answers<{ pngBase64: string }>(),
  'browser:saveAnnotation': channel(inWindow, SessionInput.extend({ pngBase64: picture })).answers<{
    path: string
  }>(),

  'browser:mouse': channel(inWindow, SessionInput.extend({ input: MouseInput })).answers<PageReaction>(),
  'browser:key': channel(inWindow, SessionInput.extend({ input: KeyInput })).answers<PageReaction>(),
  'browser:insertText': channel(inWindow, SessionInput.extend({ text: z.string() })).answers<void>(),
  /** As in any browser, the page is asked first, and no script comes with the formatting. */
  'browser:paste': channel(
    inWindow,
    SessionInput.extend({ text: z.string(), html: z.string(), pngBase64: picture.optional() }),
  ).answers<void>(),
  'browser:readSelection': channel(inWindow, SessionInput).answers<{ text: string }>(),
  /** What the page has copied, with its formatting. */
  'browser:readCopied': channel(inWindow, SessionInput).answers<{ text: string; html: string; pngBase64?: string }>(),
  /** Answers a `PageField`: with the positions of the chosen options, or the input's value. */
  'browser:fillField': channel(
    inWindow,
    SessionInput.extend({ value: z.union([z.string(), z.number().int()]) }),
  ).answers<void>(),
  'browser:chooseFiles': channel(inWindow, SessionInput.extend({ paths: z.array(z.string().min(1)) })).answers<void>(),

  'browser:downloads': channel(inWindow, SessionInput).answers<{ downloads: BrowserDownload[] }>(),
  /** Moves the file to the person's downloads, under a name that is free there. */
  'browser:keepDownload': channel(inWindow, SessionInput.extend({ downloadId: z.string() })).answers<{
    path: string
  }>(),
  'browser:dropDownload': channel(inWindow, SessionInput.extend({ downloadId: z.string() })).answers<void>(),
} satisfies ChannelArea<'browser'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof browserChannels> {}
  interface SessionEventPayloads {
    'browser:tabList': BrowserTabs & {
      /** An agent has opened this one for the person to see. */
      openedTabId?: string
    }
    'browser:tabUpdated': { tab: BrowserTab }
    /** The page has copied something for the person. */
    'browser:copied': Record<string, never>
    /** The page lets the person choose files. */
    'browser:fileChooser': { isMultiple: boolean }
    'browser:downloads': { downloads: BrowserDownload[] }
  }
}
