import type { EventEnvelope } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { ParseKeys } from 'i18next'
import type { LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import type { TranscriptProps } from '../components/chat/Transcript.tsx'
import type { ComposerSettings } from '../components/sessions/turnSettings.ts'
import { joinStops, type Store } from '../store/index.ts'
import type { Availability } from './availability.ts'
import type { ProjectItemKind } from './projectItems.ts'
import type { SettingsSectionId } from './settingsSections.ts'
import type { SidebarBranch } from './sidebarBranches.ts'
import type { ViewName, Views } from './views.ts'
import type { Circumstances, Workbench } from './workbench.ts'

/** The key of a text of the interface. */
type TextKey = ParseKeys

/** What a subject adds to the window. Everything is there for everybody unless it says otherwise. */
export interface Contribution {
  /** What stands in the centre. */
  views?: { readonly [Name in ViewName]?: View<Views[Name]> }
  /** What can be done in the window, by id. The palette has them all. */
  commands?: Readonly<Record<string, WindowCommand>>
  /** What can be done with a session, by id. They are in the menus of sessions, and in the palette for the open one. */
  sessionCommands?: Readonly<Record<string, SessionCommand>>
  /** Cards of the settings, each a `SectionCard` or several that belong together. */
  settings?: readonly SettingsCard[]
  /** What stands beside the conversation. Each is in the palette, too. */
  panelTabs?: readonly PanelTab[]
  /** How a project, a plan or a checklist looks that the person has opened. It stands beside the conversation, too. */
  projectItems?: Readonly<Record<string, ProjectItemKind>>
  /** What stands below folders and projects in the sidebar, besides their conversations. */
  sidebarBranch?: SidebarBranch
  /** What stands above the composer, one line at a time. */
  composerLines?: readonly ComposerLine[]
  /** What people type into the composer behind a slash, by its name. */
  slashCommands?: Readonly<Record<string, SlashCommand>>
  /** What the composer's menu for the model of the next turn offers below the models. */
  modelMenu?: readonly TurnMenuEntry[]
  /** What the menu for the effort of the next turn offers below the levels. */
  effortMenu?: readonly TurnMenuEntry[]
  /** What stands below the composer of a session, from left to right. */
  composerLinks?: readonly ComposerLink[]
  /** How the conversation tells of what has happened outside of any turn, by the `kind` that the news carries. */
  news?: Readonly<Record<string, NewsKind>>
  /**
   * What ends with a session or gets lost, as a sentence for the question before. `isDeleted` is false for one that goes to
   * the archive.
   */
  endsWithSession?(session: SessionSummary, isDeleted: boolean): Promise<string | undefined>
  /** Like `endsWithSession`, for projects that are deleted and sessions that go with them or with their folder. */
  endsWithProjects?(gone: GoneProjects): Promise<string | undefined>
  /** Draws the conversation of any agent, to be read. */
  Transcript?: ComponentType<TranscriptProps>
  /** Draws what a session asks the person to allow, or nothing. */
  SessionApproval?: ComponentType<{ sessionId: string }>
  /** How the conversation shows the work of tools, by the kind of work. The first kind that knows a tool's name counts. */
  tools?: Readonly<Record<string, ToolKind>>
  /** The stores that any `when` of the subject reads. */
  follows?: readonly Pick<Store<unknown>, 'subscribe'>[]
}

export interface GoneProjects {
  projectIds: string[]
  sessionIds: string[]
}

export interface View<Params> {
  /** Stands above it. */
  title?(params: Params): TextKey
  /** Without one the session stays beside the column. */
  Page?: ComponentType<Params>
  /** Stands in the place of the sidebar. On a phone it is the first page, and `Page` the one that its lines open. */
  Column?: ComponentType<Params>
}

interface Look {
  label: TextKey
  icon: LucideIcon
}

export interface CommandOf<Given extends unknown[]> extends Look, Availability<Given> {
  /** The keys that it has until the person chooses others, such as "Mod+Shift+K". */
  shortcut?: string
  /** It takes something away for good. */
  danger?: true
  /** It asks for more before it does anything. A question whether the person is sure does not count. */
  asks?: true
  /** Few people need it, or not often: in the menus of sessions it stands one step deeper. */
  isRare?: true
  /** Those with a lower one stand higher, and in menus apart from the others. 0 unless given. */
  order?: number
  /** For a switch: how it looks while it is on. */
  on?: Partial<Look> & { when(now: Circumstances, ...given: Given): boolean }
  /** When it fails, the person is told. */
  run(workbench: Workbench, ...given: Given): unknown
}

export interface WindowCommand extends CommandOf<[]> {
  /** Where it stands besides the palette: above the sessions, in the menu of the account or of the open session. */
  in?: readonly ('sidebar' | 'account' | 'session')[]
}

type SessionCommand = CommandOf<[session: SessionSummary]>

interface SettingsCard extends Availability {
  section: SettingsSectionId
  /** `item` is what the settings were opened for, such as the id of a provider. */
  Card: ComponentType<{ item?: string }>
  /** Cards with a lower one stand higher. 0 unless given. */
  order?: number
}

/** A tab that can be opened for every session. The panel offers it while `when` holds or it is the open one. */
export interface PanelTab extends Look, Availability<[session: SessionSummary]> {
  id: string
  /** The subject has a command that opens it, so that the palette needs no second one. */
  hasOwnCommand?: true
  /** Left open, it is there again after a restart. */
  outlivesPage?: true
  /** Opens it beside the session on screen when this answers that session's id. */
  opensWith?(event: EventEnvelope): string | undefined
  /**
   * Takes over what the event has brought. It waits until the person asks for it while they are writing in the panel, or have
   * no room for it. A session out of sight gets it at once, and has the tab open when the person comes back.
   */
  take?(event: EventEnvelope): void
  /** It begins anew with another session. */
  Panel: ComponentType<{ sessionId: string }>
}

/** A line that is seen while none with a lower `order` has something to say, and no question or approval is out of sight. */
interface ComposerLine extends Availability {
  /** 0 unless given. */
  order?: number
  /** Draws one element, such as a `NoticeLine`, or nothing while it has nothing to say. */
  Line: ComponentType<ComposerPlace>
}

export interface SlashCommand {
  /** What it does, for the list of all. */
  description: TextKey
  /** What is typed behind it belongs to it. Behind the others, it makes them a prompt. */
  takesText?: true
  /** Without it, the agent gets the command, as a turn of its own. */
  run?(workbench: Workbench, sessionId: string, text: string): unknown
}

interface TurnMenuEntry extends Availability<[settings: ComposerSettings]> {
  /** Those with a lower one stand higher. 0 unless given. */
  order?: number
  Entry: ComponentType<TurnMenuEntryProps>
}

export interface TurnMenuEntryProps {
  settings: ComposerSettings
  /** Closes the menu. */
  onClose(): void
}

/** Draws one element, or nothing. */
interface ComposerLink {
  /** 0 unless given. */
  order?: number
  Link: ComponentType<{ sessionId: string }>
}

export type News = Readonly<Record<string, unknown>>

interface NewsKind {
  /** Tells news that carries no `kind`, by what it holds. */
  recognizes?(news: News): boolean
  Row: ComponentType<{ id: string; news: News }>
}

/** A session, or the folder in which one is to begin. */
export interface ComposerPlace {
  sessionId?: string | undefined
  folder?: string | undefined
}

export interface ToolKind {
  names: RegExp
  icon: LucideIcon
  /** What the agent does right now: "Editing files". A function gets the tool's name, and what it works on where that is known. */
  action: TextKey | ((tool: string, target?: string) => ToolAction)
  /** What a call is about, as people say it, such as the site of a page. */
  target?(input: unknown): string | undefined
  /**
   * Asks the person whether it may, where that can be said better than with the tool's name: "Read files?". The text gets
   * the `target`, and the `name` that the call gives to what it makes. A function gets the tool's name and its input.
   */
  question?: TextKey | ((tool: string, input: unknown) => TextKey | undefined)
  /**
   * Says below that question, line by line, all else that the person decides about. Without it, or where it answers nothing,
   * they see the arguments of the call.
   */
  details?(input: Readonly<Record<string, unknown>>): readonly string[] | undefined
  /** What a person allows who answers for more than one call, as part of a sentence: "all edits". Else the tool's name does. */
  covers?: TextKey | ((tool: string) => TextKey | undefined)
  /** What it has done, within a list: "edited 3 files". The text gets a `count`. */
  done: TextKey
}

export interface ToolAction {
  key: TextKey
  values?: Record<string, string>
}

const bySubject = new Map<string, Contribution>()
let all: readonly Contribution[] = []

/**
 * Adds a subject to the window. Each does so in its own `<subject>.contribution.ts`, where the page finds it. The page loads
 * all of these at its start, so they take their components with `lazyPiece`.
 */
export function contribute(subject: string, contribution: Contribution): void {
  bySubject.set(subject, contribution)
  all = [...bySubject.values()]
}

/** What each subject has added: the same list until another one adds itself. */
export const contributed = (): readonly Contribution[] => all

/** Calls back when something has changed that decides whether a contributed thing is there. */
export function followContributed(listener: () => void): () => void {
  return joinStops(all.flatMap(({ follows }) => follows ?? []).map((store) => store.subscribe(listener)))
}
