/*
 * Registers what the settings add to the workbench: their page and side column, commands for
 * opening them and for switching theme and language, cards, and the wording for agent tools that
 * touch the configuration or the providers. For such a tool, the input of the call is turned into
 * a question, a target and detail lines by the functions below. They return text keys or finished
 * lines and change nothing. The input is of unknown shape, so each field is checked before it is
 * used.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import type { ParseKeys } from 'i18next'
import { Languages, Moon, Server, Settings, Sun } from 'lucide-react'
import { contribute, lazyPiece, lazyView, SETTINGS_SECTIONS } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { setConfigValue } from '../../store/index.ts'
import { appearanceStore, readAppearance, setAppearance } from '../ui/index.ts'
import { ManageProviders } from './ManageProviders.tsx'

/**
 * Types the parameters of openView for the settings. Both may be missing, and the page then
 * chooses what it shows.
 */
declare module '../../contributions/views.ts' {
  interface Views {
    settings: {
      section?: string
      /** What the section shows first, such as one provider. */
      item?: string
    }
  }
}

/**
 * Functions and not constants, because theme and language change while the app runs.
 */
const isLight = () => readAppearance().theme === 'light'
const isSpanish = () => i18n.language === 'es'

// The page, the column and the cards are imported when they are first needed. The theme command
// depends on appearanceStore, which is why that store is listed as followed.
contribute('settings', {
  follows: [appearanceStore],
  views: {
    settings: {
      // A section that is missing or not registered gets the general title, so no text key is
      // built from an unknown id.
      title({ section }) {
        const known = SETTINGS_SECTIONS.find(({ id }) => id === section)
        return known ? `settings.${known.id}` : 'command.settings'
      },
      Page: lazyView(async () => (await import('./SettingsPage.tsx')).SettingsPage),
      Column: lazyView(async () => (await import('./SettingsSidebar.tsx')).SettingsSidebar),
    },
  },
  modelMenu: [{ order: 9, Entry: ManageProviders }],
  commands: {
    settings: {
      label: 'command.settings',
      icon: Settings,
      shortcut: 'Mod+,',
      order: 1,
      in: ['account', 'session'],
      // Named, the section stays when the window gets as narrow as a phone, with all that was typed in it.
      run: ({ openView, now }) => openView('settings', now().isPhone ? {} : { section: 'general' }),
    },
    theme: {
      label: 'command.lightTheme',
      icon: Sun,
      in: ['account'],
      order: 1,
      on: { when: isLight, label: 'command.darkTheme', icon: Moon },
      run: () => setAppearance({ theme: isLight() ? 'dark' : 'light' }),
    },
    language: {
      label: 'command.otherLanguage',
      icon: Languages,
      in: ['account'],
      order: 1,
      // Any language but Spanish counts as English here, so the command switches between these
      // two.
      run: () => setConfigValue('language', isSpanish() ? 'en' : 'es'),
    },
  },
  tools: {
    configuration: {
      names: /^loom_config$/,
      icon: Settings,
      action: 'configTool.action',
      // One tool matches this entry, so its name, the first argument, decides nothing.
      question: (_, input) => findConfigQuestion(input),
      target: findConfigSubject,
      details: describeConfigChange,
      done: 'configTool.done',
    },
    providers: {
      names: /^providers_(?:catalog|list|models|test)$/,
      icon: Server,
      action: 'providerTools.look',
      question: 'providerTools.askLook',
      done: 'providerTools.looked',
    },
    providerChange: {
      names: /^providers_(?:upsert|delete)$/,
      icon: Server,
      action: 'providerTools.change',
      question: findProviderQuestion,
      target: findHost,
      details: describeProvider,
      done: 'providerTools.changed',
    },
  },
  settings: [
    { section: 'general', Card: lazyPiece(async () => (await import('./GeneralSection.tsx')).GeneralSection) },
    { section: 'providers', Card: lazyPiece(async () => (await import('./ProvidersSection.tsx')).ProvidersSection) },
  ],
})

/**
 * Deleting is told by the tool's name, the rest by the action and by what happens to the key. A
 * move with the key "removed" asks about going on without it; a call with neither action nor key
 * asks about a plain change.
 */
function findProviderQuestion(tool: string, input: unknown): ParseKeys | undefined {
  if (tool === 'providers_delete') return 'providerTools.askDelete'
  const { action, key } = isRecord(input) ? input : {}
  if (action === 'add') return 'providerTools.askAdd'
  if (action === 'move') return key === 'removed' ? 'providerTools.askMoveWithoutKey' : 'providerTools.askMove'
  return key === undefined ? 'providerTools.askChange' : 'providerTools.askKey'
}

/** Where the key of a provider goes. */
function findHost(input: unknown): string | undefined {
  const address = isRecord(input) ? input.address : undefined
  // URL.parse gives null for a malformed address and does not throw; the text is then shown as it
  // came. Otherwise the host remains, with its port if it has one but without the path.
  return typeof address === 'string' ? (URL.parse(address)?.host ?? address) : undefined
}

/**
 * Shows the full address, as the target names just its host. Fields that are missing or of another
 * type give no line, so the result can be empty. The key is told by the words "new" and "removed";
 * any other value is not shown.
 */
function describeProvider({ address, alias, key }: Readonly<Record<string, unknown>>): string[] {
  return [
    ...(typeof address === 'string' ? [address] : []),
    ...(typeof alias === 'string' ? [i18n.t('providerTools.alias', { alias })] : []),
    ...(key === 'new' ? [i18n.t('providerTools.newKey')] : []),
    ...(key === 'removed' ? [i18n.t('providerTools.removedKey')] : []),
  ]
}

/**
 * A const has no value before its line, so it must be read when a question is asked, not while the
 * registration above runs.
 */
const CONFIG_QUESTIONS: Readonly<Record<string, ParseKeys>> = {
  set: 'configTool.askSet',
  undo: 'configTool.askUndo',
  save_profile: 'configTool.askProfile',
  delete_profile: 'configTool.askDeleteProfile',
}

function findConfigQuestion(input: unknown): ParseKeys {
  const { action, widens } = isRecord(input) ? input : {}
  // Checked before the table, which would give the usual question for the same action.
  if (action === 'save_profile' && widens === true) return 'configTool.askWiderProfile'
  // A missing action becomes the text "undefined", which the table lacks, and so ends at the
  // question about looking.
  return CONFIG_QUESTIONS[String(action)] ?? 'configTool.askInspect'
}

/**
 * Several keys may share one name: the five about git are all called commits. A key that is not
 * listed is shown as it is.
 */
const SETTING_NAMES: Readonly<Record<string, ParseKeys>> = {
  'backgroundJobs.completionMode': 'configTool.jobEnds',
  'chat.lastModel': 'configTool.model',
  'documents.rules': 'configTool.documentRules',
  'git.authorEmail': 'configTool.commits',
  'git.authorName': 'configTool.commits',
  'git.coAuthoredBy': 'configTool.commits',
  'git.coAuthoredByTrailer': 'configTool.commits',
  'git.commitTemplate': 'configTool.commits',
  globalInstructions: 'configTool.instructions',
  language: 'configTool.language',
  'memory.enabled': 'configTool.memory',
  'models.auxiliaryAgent': 'configTool.helperModel',
  'models.contextTiers': 'configTool.contextSizes',
  'models.primaryAgent': 'configTool.model',
  'models.visionAuxiliaryAgent': 'configTool.visionModel',
  'profiles.escalationOrder': 'configTool.escalation',
  'terminal.scheme': 'configTool.terminal',
  'ui.zoom': 'configTool.zoom',
  'workspace.keybindings': 'configTool.shortcuts',
}

/** The setting or the profile, as people call it. */
function findConfigSubject(input: unknown): string | undefined {
  const { key, name } = isRecord(input) ? input : {}
  // A key means a setting, and a name without a key means a profile. describeConfigChange follows
  // the same rule, and the two must agree.
  if (typeof key !== 'string') return typeof name === 'string' ? name : undefined
  const known = SETTING_NAMES[key]
  return known ? i18n.t(known) : key
}

/** What a setting is to hold, or all that a profile is to say. */
function describeConfigChange(input: Readonly<Record<string, unknown>>): string[] | undefined {
  const { key, value, name } = input
  if (typeof key !== 'string') return typeof name === 'string' ? describeProfile(input) : undefined
  // A missing value means back to the default. A null is a value and is shown as null.
  if (value === undefined) return [i18n.t('configTool.default')]
  if (typeof value === 'boolean') return [i18n.t(value ? 'configTool.on' : 'configTool.off')]
  return [typeof value === 'string' ? value : JSON.stringify(value, null, 2)]
}

/**
 * The order of the entries is the order of the lines, and a field that is not listed here is not
 * shown.
 */
const PROFILE_FIELDS: Readonly<Record<string, ParseKeys>> = {
  description: 'profiles.description',
  models: 'profiles.models',
  reasoningEffort: 'profiles.effort',
  tools: 'profiles.tools',
  skills: 'profiles.skills',
  maxIterations: 'profiles.maxIterations',
  // The longest, so it comes last.
  systemPrompt: 'profiles.systemPrompt',
}

function describeProfile({ action, scope, ...profile }: Readonly<Record<string, unknown>>): string[] {
  const place = i18n.t(scope === 'project' ? 'profiles.scopes.project' : 'profiles.scopes.global')
  // Any scope other than "project" is told as global, also a missing one.
  const lines = [`${i18n.t('profiles.scope')}: ${place}`]
  if (action === 'delete_profile') return lines
  // The spread comes first so that the fields after it win. Missing tools or skills read as all of
  // them, while an empty list reads as none. With models an empty list reads as automatic, and
  // missing ones get no line.
  const whole: Readonly<Record<string, unknown>> = {
    ...profile,
    models: isEmpty(profile.models) ? i18n.t('profiles.auto') : profile.models,
    tools: profile.tools ?? i18n.t('profiles.allTools'),
    skills: profile.skills ?? i18n.t('profiles.allSkills'),
  }
  // Drops undefined alone, so a 0, a false or an empty text still gets its line.
  const fields = Object.entries(PROFILE_FIELDS).filter(([field]) => whole[field] !== undefined)
  return [...lines, ...fields.map(([field, label]) => `${i18n.t(label)}: ${formatProfileField(whole[field])}`)]
}

function formatProfileField(value: unknown): string {
  if (!Array.isArray(value)) return String(value)
  if (isEmpty(value)) return i18n.t('configTool.none')
  return value.map((entry) => (isRecord(entry) ? nameProfileModel(entry) : String(entry))).join(', ')
}

/**
 * Without a model id the provider's id takes its place: provider "p" with effort "high" gives "p ·
 * high". Parts that are not text are left out.
 */
function nameProfileModel({ providerId, modelId = providerId, reasoningEffort }: Record<string, unknown>): string {
  return [modelId, reasoningEffort].filter((part) => typeof part === 'string').join(' · ')
}

const isEmpty = (value: unknown) => Array.isArray(value) && value.length === 0
