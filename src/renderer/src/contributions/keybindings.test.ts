/*
 * Follows a binding from written text to key press: first its one spelling, then how stored
 * bindings are laid over defaults and where they clash, then how a press gets that same spelling,
 * and last where in the page a press counts. Bindings are compared as plain strings, so the later
 * steps rely on the spelling being unique. The last two tests build elements and need a DOM.
 */
import { expect, test } from 'vitest'
import {
  findKeybindingConflicts,
  formatKeybinding,
  invalidWorkspaceKeybindingIds,
  isGlobalShortcutTarget,
  isTextKeyOfMac,
  normalizeKey,
  normalizeKeybinding,
  preferOwnKeybindings,
  resolveWorkspaceKeybindings,
  shortcutFromKeyboardEvent,
} from './keybindings.ts'

// Ctrl becomes Mod before the parts are checked, so "Ctrl+Mod+k" holds Mod twice and is joined
// with one. In "controlctrl+K" the same replacement leaves "controlmod", which is no modifier.
// "Mod++K" splits into an empty part, which is refused too.
test.each([
  ['ctrl+k', 'Mod+K'],
  ['Ctrl + K', 'Mod+K'],
  ['Ctrl+Mod+k', 'Mod+K'],
  ['alt+shift+1', 'Shift+Alt+1'],
  ['alt+arrowup', 'Alt+ArrowUp'],
  ['mod+f12', 'Mod+F12'],
  ['shift+k', null],
  ['k', null],
  ['Cmd+K', null],
  ['controlctrl+K', null],
  ['Mod++K', null],
  ['Mod++', null],
  ['Mod+Space', null],
  ['', null],
  [7, null],
])('the binding %j is %j', (written, binding) => {
  expect(normalizeKeybinding(written)).toBe(binding)
})

test.each([' ', '+', '', 'Space', 'Unidentified'])('%j is no key of a binding', (key) => {
  expect(normalizeKey(key)).toBeNull()
})

const defaults = { commandPalette: 'Mod+K', settings: 'Mod+,', focusMode: 'Mod+Shift+F' }

test('what is stored replaces a shortcut, and what is no binding turns it off', () => {
  // Null counts as stored, so `settings` is off and also listed as invalid. `unknown` drops out
  // because only the ids of the defaults are walked.
  const stored = { commandPalette: 'ctrl+p', settings: null, unknown: 'Mod+U' }
  expect(resolveWorkspaceKeybindings(stored, defaults)).toEqual({
    commandPalette: 'Mod+P',
    settings: null,
    focusMode: 'Mod+Shift+F',
  })
  expect(invalidWorkspaceKeybindingIds(stored, defaults)).toEqual(['settings'])
  for (const broken of [undefined, ['ctrl+p'], 'ctrl+p']) {
    expect(resolveWorkspaceKeybindings(broken, defaults)).toMatchObject({ commandPalette: 'Mod+K' })
    expect(invalidWorkspaceKeybindingIds(broken, defaults)).toEqual([])
  }
})

test('two shortcuts with one binding are a conflict, two without are not', () => {
  expect(findKeybindingConflicts({ commandPalette: 'Mod+K', settings: 'Mod+K', focusMode: null })).toEqual([
    ['commandPalette', 'settings'],
  ])
  // Unbound ids are left out before grouping, or the two nulls would form a group.
  expect(findKeybindingConflicts({ commandPalette: 'Mod+K', settings: null, focusMode: null })).toEqual([])
})

test('keys that the person has given to a command are not taken by the default of another', () => {
  const defaults = { newSession: 'Mod+N', commandPalette: 'Mod+K', settings: 'Mod+,' }
  // `settings` differs from its default and so counts as the person's own; `newSession` still
  // equals its default and gives way.
  const bindings = { ...defaults, settings: 'Mod+N' }
  expect(preferOwnKeybindings(bindings, defaults)).toEqual({ ...bindings, newSession: null })
})

const press = (key: string, held: object) =>
  shortcutFromKeyboardEvent({ key, ctrlKey: false, metaKey: false, shiftKey: false, altKey: false, ...held })

test('a key press is read and shown as the person knows it', () => {
  expect([press('k', { ctrlKey: true }), press('k', { metaKey: true })]).toEqual(['Mod+K', 'Mod+K'])
  expect([press('K', { shiftKey: true }), press('Escape', { altKey: true })]).toEqual([null, 'Alt+Escape'])
  expect([formatKeybinding('Mod+Shift+K', true), formatKeybinding('Mod+Shift+K', false)]).toEqual([
    '⌘⇧K',
    'Ctrl+Shift+K',
  ])
  // Text that is no binding is shown unchanged.
  expect([formatKeybinding('nonsense', false), formatKeybinding(null, false)]).toEqual(['nonsense', ''])
})

test('no shortcut fires where people write or decide, except in the composer and the panel', () => {
  document.body.innerHTML = `
    <button></button><input type="checkbox"><textarea data-global-shortcuts></textarea><input><textarea></textarea><select></select>
    <div role="dialog"><button></button></div><div data-global-shortcuts-disabled><button></button></div>
    <div role="dialog"><div data-panel><button></button><input></div></div>`
  // Results come in document order. The ninth, a button, is allowed because its dialog holds the
  // panel; the input beside it is still refused as a text field.
  const allowed = [...document.body.querySelectorAll('button, input, textarea, select')].map(isGlobalShortcutTarget)
  expect(allowed).toEqual([true, true, true, false, false, false, false, false, true, false])
  expect(isGlobalShortcutTarget(window)).toBe(true)
})

test('on a Mac, Ctrl is for the text where somebody writes, and Command for the window', () => {
  const [field, button] = [document.createElement('textarea'), document.createElement('button')]
  expect(isTextKeyOfMac({ target: field, ctrlKey: true })).toBe(true)
  expect(isTextKeyOfMac({ target: field, ctrlKey: false })).toBe(false)
  expect(isTextKeyOfMac({ target: button, ctrlKey: true })).toBe(false)
})
