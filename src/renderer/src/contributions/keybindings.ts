import { isRecord } from '@loomdesk/engine-shared/browser'
import { i18n } from '../i18n/index.ts'

/** The shortcuts that people have chosen, by the command's id. Null for one that is turned off. */
export type WorkspaceKeybindings = Readonly<Record<string, string | null>>

const namedKeys =
  'ArrowUp ArrowDown ArrowLeft ArrowRight Escape Enter Tab Delete Backspace Home End PageUp PageDown'.split(' ')

/** A key as bindings spell it: "K", "ArrowUp", "F5". Null for what cannot be in a binding. */
export function normalizeKey(key: string): string | null {
  const name = key.trim()
  if (name === '+') return null
  if (name.length === 1 || /^f\d{1,2}$/i.test(name)) return name.toUpperCase()
  return namedKeys.find((named) => named.toLowerCase() === name.toLowerCase()) ?? null
}

/** The one spelling of a binding, such as "Mod+Shift+K". Null when it is none: each has Mod or Alt. */
export function normalizeKeybinding(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const parts = value.split('+').map((part) => part.trim().toLowerCase().replace('ctrl', 'mod'))
  const key = normalizeKey(parts.pop() ?? '')
  if (!key || parts.some((part) => !['mod', 'shift', 'alt'].includes(part))) return null
  return joinBinding({ mod: parts.includes('mod'), shift: parts.includes('shift'), alt: parts.includes('alt') }, key)
}

/** What is stored replaces the default of a command. Commands without a default have no shortcut. */
export function resolveWorkspaceKeybindings(stored: unknown, defaults: WorkspaceKeybindings): WorkspaceKeybindings {
  const own = isRecord(stored) ? stored : {}
  return Object.fromEntries(
    Object.entries(defaults).map(([id, binding]) => [
      id,
      own[id] === undefined ? binding : normalizeKeybinding(own[id]),
    ]),
  )
}

/**
 * Turns off each default whose keys the person has given to another command. A default that comes with an update must not take
 * them away.
 */
export function preferOwnKeybindings(
  bindings: WorkspaceKeybindings,
  defaults: WorkspaceKeybindings,
): WorkspaceKeybindings {
  const isOwn = (id: string) => bindings[id] !== defaults[id]
  const own = new Set(Object.keys(bindings).flatMap((id) => (isOwn(id) ? [bindings[id]] : [])))
  return Object.fromEntries(
    Object.entries(bindings).map(([id, binding]) => [id, !isOwn(id) && own.has(binding) ? null : binding]),
  )
}

/** The shortcuts that are off because what is stored for them is no binding. */
export function invalidWorkspaceKeybindingIds(stored: unknown, defaults: WorkspaceKeybindings): string[] {
  if (!isRecord(stored)) return []
  return Object.keys(defaults).filter((id) => stored[id] !== undefined && normalizeKeybinding(stored[id]) === null)
}

/** The groups of shortcuts that have the same binding. */
export function findKeybindingConflicts(bindings: WorkspaceKeybindings): string[][] {
  const bound = Object.keys(bindings).filter((id) => bindings[id])
  return [...Map.groupBy(bound, (id) => bindings[id]).values()].filter((group) => group.length > 1)
}

type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'>

export function shortcutFromKeyboardEvent({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyPress): string | null {
  const name = normalizeKey(key)
  return name && joinBinding({ mod: ctrlKey || metaKey, shift: shiftKey, alt: altKey }, name)
}

const macSymbols: Record<string, string> = { Mod: '⌘', Shift: '⇧', Alt: '⌥' }

/** A shortcut as it is written on the system: "⌘⇧K" or "Ctrl+Shift+K". */
export function formatKeybinding(binding: string | null | undefined, isMac: boolean): string {
  const parts = normalizeKeybinding(binding)?.split('+')
  if (!parts) return binding ?? ''
  if (isMac) return parts.map((part) => macSymbols[part] ?? part).join('')
  const names: Record<string, string> = {
    Mod: 'Ctrl',
    Shift: i18n.t('common.keyShift'),
    Enter: i18n.t('common.keyEnter'),
  }
  return parts.map((part) => names[part] ?? part).join('+')
}

/**
 * Whether a key press there may start a command of the window: not where people write, and not in a dialog, unless that holds
 * the panel or the sidebar. The composer and the editor of files allow it, since they have the focus most of the time.
 */
export function isGlobalShortcutTarget(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return true
  if (target.closest('[data-global-shortcuts]')) return true
  if (target.isContentEditable) return false
  if (target.closest('[role=dialog], [aria-modal=true]')?.querySelector('[data-panel]') === null) return false
  return !target.closest('input:not([type=checkbox], [type=radio]), textarea, select, [data-global-shortcuts-disabled]')
}

/** Whether a Mac edits text with these keys: there, Ctrl+N goes to the next line, and Ctrl+B one character back. */
export function isTextKeyOfMac({ target, ctrlKey }: Pick<KeyboardEvent, 'ctrlKey' | 'target'>): boolean {
  return ctrlKey && target instanceof HTMLElement && target.matches('input, textarea')
}

function joinBinding(held: { mod: boolean; shift: boolean; alt: boolean }, key: string): string | null {
  if (!held.mod && !held.alt) return null
  return [held.mod && 'Mod', held.shift && 'Shift', held.alt && 'Alt', key].filter(Boolean).join('+')
}
