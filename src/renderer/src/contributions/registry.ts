import type { ParseKeys } from 'i18next'
import type { LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import type { Availability } from './availability.ts'
import type { SettingsSectionId } from './settingsSections.ts'

/** The key of a text of the interface. */
type TextKey = ParseKeys

/** What a subject adds to the window. */
export interface Contribution {
  /** Cards of the settings, each a `SectionCard` or several that belong together. */
  settings?: readonly SettingsCard[]
  /** How the conversation shows the work of tools, by the kind of work. The first kind that knows a tool's name counts. */
  tools?: Readonly<Record<string, ToolKind>>
}

interface SettingsCard extends Availability {
  section: SettingsSectionId
  Card: ComponentType
  /** Cards with a lower one stand higher. 0 unless given. */
  order?: number
}

export interface ToolKind {
  names: RegExp
  icon: LucideIcon
  /** What the agent does right now: "Editing files". A function gets the tool's name, and what it works on where that is known. */
  action: TextKey | ((tool: string, target?: string) => ToolAction)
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
 * all of these at its start, so they import icons and stores, and components only inside functions.
 */
export function contribute(subject: string, contribution: Contribution): void {
  bySubject.set(subject, contribution)
  all = [...bySubject.values()]
}

/** What each subject has added: the same list until another one adds itself. */
export const contributed = (): readonly Contribution[] => all
