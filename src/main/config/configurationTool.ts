/*
 * Gives agents one tool to see the settings and profiles, change some of them and undo those
 * changes. An action first checks what it can without the person, then asks for confirmation, then
 * looks again at what it is about to replace, because the answer may take long. What was there
 * before goes into a history, from which an undo works. An undo goes through only while the
 * present state still equals what the change had left.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import {
  type AgentToolContext,
  createTool,
  findRootSession,
  isRecord,
  type ToolDeclaration,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'
import type { Setting } from '@loomdesk/ipc'
import { ProfileDraft } from '@loomdesk/ipc/areas/profile'
import { auxiliaryAgent, lastModel, primaryAgent, visionAuxiliaryAgent } from '@loomdesk/ipc/areas/provider'
import { uiZoom } from '@loomdesk/ipc/areas/system'
import { z } from 'zod'
import { type ApprovalGate, confirmStep } from '../approvals/index.ts'
import type { SessionProfiles } from '../profiles/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { ChangeHistory, isSettingChange, type ProfileChange } from './changeHistory.ts'

export interface ConfigurationToolNeeds extends Pick<ServiceBase, 'config' | 'now'> {
  approvals: Pick<ApprovalGate, 'approve'>
  /** Lists the settings that interfaces reach. */
  listSettings(): readonly Setting[]
  /** The profiles that a session knows. */
  profilesOf(sessionId: string): SessionProfiles
}

/** The settings of this computer that agents may change. What else belongs to it, or guards it, stays the person's. */
const CHANGEABLE: readonly Setting[] = [uiZoom, lastModel, primaryAgent, auxiliaryAgent, visionAuxiliaryAgent]
/**
 * Both limits count characters of the JSON text: this one for each entry in a listing, the next
 * for a single setting asked for by key.
 */
const MAX_LISTED = 500
const MAX_VALUE = 30_000

const Input = z.object({
  action: z.enum(['inspect', 'set', 'save_profile', 'delete_profile', 'undo']),
  key: z.string().optional().describe('The setting, for "set", and to see the whole of it with "inspect".'),
  // Some model services refuse a field without a type.
  value: z
    .union([z.string(), z.number(), z.boolean(), z.array(z.string()), z.record(z.string(), z.unknown())])
    .optional()
    .describe('For "set". Without it, the default holds again.'),
  profile: ProfileDraft.optional().describe(
    'For "save_profile": the whole profile. Without tools or skills it may use all, with an empty list none.',
  ),
  name: z.string().optional().describe('Of the profile, for "delete_profile".'),
  scope: z.enum(['global', 'project']).default('global').describe('Of the profile, for "delete_profile".'),
  changeId: z.string().optional().describe('For "undo". Without it, the last change.'),
})
type Input = z.output<typeof Input>

/** Declares the tool. Each change is confirmed as soon as it knows what it would replace. */
const declaration: ToolDeclaration = {
  owner: 'application',
  effects: (input) => (isInspection(input) ? ['read'] : ['write']),
  targets: () => [],
  // An inspection asks nobody. For the rest the tool asks by itself, through confirm, since only
  // there is it known what would be replaced.
  asks: (input) => (isInspection(input) ? undefined : 'itself'),
  waitsForPerson: true,
}

/** The tool with which an agent sees and changes how the application is set up, and takes back what it has changed. */
export function createConfigurationTools(needs: ConfigurationToolNeeds): SessionToolFamily {
  const { config, now, approvals, listSettings, profilesOf } = needs
  const history = new ChangeHistory(config)
  const note = () => ({ id: randomUUID(), changedAt: now() })
  // Returns when the person agrees and throws otherwise, so callers may write right after it.
  async function confirm(context: AgentToolContext, input: object): Promise<void> {
    // With a damaged history, nothing could be taken back.
    history.list()
    await confirmStep(approvals, context, {
      toolName: 'loom_config',
      declaration,
      input,
      canRepeat: true,
      refusal: 'Configuration change denied',
    })
  }

  function findSetting(key: string): Setting {
    // Settings of the service, such as the history itself, are treated as if they did not exist,
    // for reading as well as for changing.
    const setting = listSettings().find((declared) => declared.key === key && declared.changedBy !== 'service')
    if (setting) return setting
    throw new Error(`There is no setting "${key}". The action "inspect" lists them.`)
  }

  function inspect({ key }: Input, profiles: SessionProfiles) {
    if (key !== undefined) {
      const setting = findSetting(key)
      return { key, value: shorten(config.get(setting), MAX_VALUE), canChange: isChangeable(setting) }
    }
    const settings = listSettings().filter(({ changedBy }) => changedBy !== 'service')
    const { profiles: listed, errors } = profiles.list()
    return {
      settings: settings.map((setting) => ({
        key: setting.key,
        value: shorten(readSetting(config, setting), MAX_LISTED),
        canChange: isChangeable(setting),
      })),
      profiles: listed.map(({ name, scope, description, models, tools, skills }) => {
        return { name, scope, description, models, tools, skills }
      }),
      ...(errors.length > 0 && { unreadableProfiles: errors }),
      changes: history.list().map((change) => ({ changeId: change.id, ...describeChange(change) })),
    }
  }

  async function set({ key, value }: Input, context: AgentToolContext) {
    const setting = findSetting(requireField('key', key))
    if (!isChangeable(setting)) throw new Error(`"${setting.key}" is changed by the user alone, in the settings.`)
    // Without a value, the default is what will hold afterwards, and an undo later compares
    // against it.
    const after = value === undefined ? setting.default : checkValue(setting, value)
    // Checked before the card appears, so that nobody confirms a change that the organisation has
    // ruled out.
    if (config.getImposed(setting)) throw new Error(`The user's organisation decides about "${setting.key}".`)
    await confirm(context, { action: 'set', key: setting.key, ...(value !== undefined && { value }) })
    let before: unknown
    // The old value is taken at the moment of writing, not before the question, as it may have
    // changed while the person was thinking.
    await config.change(setting, (current) => {
      before = current
      return value
    })
    const change = { ...note(), key: setting.key, before: withoutDefault(setting, before), after }
    await history.add(change)
    return { changeId: change.id, key: setting.key, value: after }
  }

  async function editProfiles(input: Input, context: AgentToolContext, profiles: SessionProfiles) {
    const { action, name, scope, profile } = input
    const isDeletion = action === 'delete_profile'
    const next = isDeletion ? undefined : requireField('profile', profile)
    const named = next ?? { name: requireField('name', name), scope }
    // Looked up by the new name and scope. Saving under another name therefore makes a second
    // profile and renames none.
    const before = findProfile(profiles, named)?.draft
    if (isDeletion && !before) throw new Error(`There is no ${named.scope} profile "${named.name}".`)
    const stored = await changeProfile(context, profiles, { before, after: next }, action)
    const { projectPath } = profiles
    // A deletion stores the text of the file and no "after"; a save stores the profile as it reads
    // back. The project path is kept because an undo must happen in that same project.
    const change = { ...note(), before, ...stored, ...(named.scope === 'project' && { projectPath }) }
    await history.add(change)
    return { changeId: change.id, ...describeChange(change) }
  }

  // Serves edits and undos alike: it asks, checks that the profile still equals "before", then
  // saves or deletes. An undo calls it with the two sides swapped.
  async function changeProfile(
    context: AgentToolContext,
    profiles: SessionProfiles,
    { before, after, source }: Pick<ProfileChange, 'after' | 'before' | 'source'>,
    action: string,
  ): Promise<Pick<ProfileChange, 'after' | 'source'>> {
    const shown = after ?? { name: before?.name, scope: before?.scope }
    await confirm(context, { action, ...(after && widensProfile(before, after) && { widens: true }), ...shown })
    const current = findProfile(profiles, after ?? before)
    if (!isSame(current?.draft, before)) throw new Error('The profile was changed meanwhile. Look at it again.')
    if (after) {
      profiles.save(after, { previousPath: current?.path, source })
      // Read back after saving, so that the history holds what an undo will later find, and not
      // what the agent sent.
      return { after: findProfile(profiles, after)?.draft }
    }
    if (!current) return {}
    // Must be read before the deletion, as it is all that is left of the file afterwards.
    const deleted = readFileSync(current.path, 'utf8')
    profiles.delete(current.path)
    return { source: deleted }
  }

  async function undo({ changeId }: Input, context: AgentToolContext, profiles: SessionProfiles) {
    const change = history.require(changeId)
    const refusal = 'Somebody has changed it since, so it stays as it is.'
    if (isSettingChange(change)) {
      const { key, before, after } = change
      const setting = findSetting(key)
      const check = (current: unknown) => {
        if (!isSame(current, after)) throw new Error(refusal)
      }
      // Checked twice: here to spare the person a pointless question, and again inside the change,
      // in case the value moved during the answer.
      check(config.get(setting))
      await confirm(context, { action: 'undo', key, value: before ?? setting.default })
      await config.change(setting, (current) => {
        check(current)
        return before
      })
    } else {
      const { before, after, source, projectPath } = change
      if (projectPath !== undefined && projectPath !== profiles.projectPath) {
        throw new Error(`That profile belongs to the project in ${projectPath}. Only a session there can take it back.`)
      }
      // A deleted profile is looked for under its old name and must still be absent. If somebody
      // has made a new one there, the undo is refused and does not overwrite it.
      if (!isSame(findProfile(profiles, after ?? before)?.draft, after)) throw new Error(refusal)
      // For a profile the agent had made, there is no "before", so undoing deletes it and the card
      // names that action.
      await changeProfile(
        context,
        profiles,
        { before: after, after: before, source },
        before ? 'undo' : 'delete_profile',
      )
    }
    // Removed last, so a refused undo can be tried again. The undo is not recorded itself, and the
    // next one without an id takes the change before this one.
    await history.remove(change.id)
    return { undone: describeChange(change) }
  }

  return {
    identity: 'loom_configuration',
    category: 'workspace',
    tools: [
      createTool({
        name: 'loom_config',
        description:
          'See and change how this app is set up: its settings and the profiles of agents. "inspect" shows all of it with the changes that agents have made; the user confirms every other action. Keys and passwords are not here: the user enters them in the settings, never in the chat.',
        inputSchema: Input,
        declaration,
        maxRetries: 0,
        async execute(input, context) {
          // An agent below another one works with the profiles of the root session.
          const profiles = profilesOf(findRootSession(context.sessionId))
          if (input.action === 'inspect') return inspect(input, profiles)
          if (input.action === 'set') return set(input, context)
          return input.action === 'undo' ? undo(input, context, profiles) : editProfiles(input, context, profiles)
        },
      }),
    ],
  }
}

function isInspection(input: unknown): boolean {
  return isRecord(input) && input.action === 'inspect'
}

function isChangeable(setting: Setting): boolean {
  // Compares the setting objects themselves, so a listed setting must be the same object as the
  // one in CHANGEABLE, not a copy.
  return setting.changedBy === 'person' && (setting.travels !== undefined || CHANGEABLE.includes(setting))
}

/** The profile that an agent means, as people save it. */
function findProfile(profiles: SessionProfiles, named: Pick<ProfileDraft, 'name' | 'scope'> | undefined) {
  const { profiles: listed, errors } = profiles.list()
  if (errors.length > 0) throw new Error(`Fix unreadable profiles first: ${JSON.stringify(errors)}`)
  const name = named?.name.trim()
  const found = listed.find((profile) => profile.name === name && profile.scope === named?.scope)
  if (!found) return undefined
  // A profile named "Tester" has to lie in "Tester.yml".
  if (basename(found.path) !== `${found.name}.yml`) {
    throw new Error('This profile uses a noncanonical file name; manage it in Settings before editing it here.')
  }
  // The listed profile has more than a draft, such as its path. Parsing with a plain object drops
  // the extra fields, which would otherwise make equal profiles differ.
  return { path: found.path, draft: z.object(ProfileDraft.shape).parse(found) }
}

/** Whether a change lets a profile use more than before. Without a list it may use all. */
function widensProfile(before: ProfileDraft | undefined, after: ProfileDraft): boolean {
  if (!before) return true
  return (['tools', 'skills'] as const).some((field) => {
    const [known, next] = [before[field], after[field]]
    // A field that was absent allowed all before, so it cannot become wider. From ["read_files"]
    // to ["read_files", "editor"] is wider, because "editor" was not known.
    return known !== undefined && (!next?.length || next.some((name) => !known.includes(name)))
  })
}

function describeChange(change: ReturnType<ChangeHistory['require']>) {
  if (isSettingChange(change)) return { key: change.key, value: shorten(change.after, MAX_LISTED) }
  const { before, after, projectPath } = change
  return { profile: (after ?? before)?.name, projectPath, change: !before ? 'made' : after ? 'changed' : 'deleted' }
}

/** An undo goes back to the default, and not to what it was at the time. */
function withoutDefault(setting: Setting, value: unknown): unknown {
  return isSame(value, setting.default) ? undefined : value
}

/** Reads a setting, or says that it is damaged, so that it does not hide the others. */
function readSetting(config: ConfigurationToolNeeds['config'], setting: Setting): unknown {
  try {
    return config.get(setting)
  } catch (error) {
    return `Unreadable: ${String(error)}`
  }
}

/** Whether two values are stored alike. */
function isSame(one: unknown, other: unknown): boolean {
  // The trip through JSON drops fields that are undefined, so { tools: undefined } equals {}. A
  // value that is itself undefined is kept aside, because JSON.parse would throw on it.
  const [a, b] = [one, other].map((value): unknown =>
    value === undefined ? undefined : JSON.parse(JSON.stringify(value)),
  )
  return isDeepStrictEqual(a, b)
}

/** Refuses what nobody can choose before the person is asked. */
function checkValue({ key, schema }: Setting, value: unknown): unknown {
  const { data, error } = schema.safeParse(value)
  if (error) throw new Error(`"${key}" cannot be that. ${z.prettifyError(error)}`)
  return data
}

function shorten(value: unknown, length: number): unknown {
  // A string of 499 letters has 501 characters with its quotes and is cut at a limit of 500. What
  // fits goes back as the value itself, what does not as shortened text. The empty text stands in
  // for undefined, which has no JSON.
  const text = JSON.stringify(value) ?? ''
  return text.length > length ? truncateMiddleByChars(text, length, TRUNCATE_MARKER_DEFAULT) : value
}

function requireField<Value>(name: string, value: Value | undefined): Value {
  if (value === undefined) throw new Error(`This action needs "${name}".`)
  return value
}
