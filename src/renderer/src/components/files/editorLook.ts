/*
 * Styles CodeMirror's own elements, with "&" for the root of the editor. Colours are CSS variables
 * that the browser resolves, so a new theme needs no new editor. The long selector for the
 * selection is there to match CodeMirror's own rule for a focused editor, which would otherwise
 * win. The search panel becomes a wrapping flex row: its line breaks are hidden, the find field
 * and its buttons keep order 0, the replace field and buttons get 1, "select all" and the
 * checkboxes 2. The 40px of padding on the right leave room for the close button.
 */
import { EditorView } from '@codemirror/view'

/**
 * Takes the variable's name without its "--ad-" prefix: tinted('fg', 5) gives var(--ad-fg) at 5%
 * and the rest transparent. The tints have to let through what is behind them. The selection is
 * drawn in a layer beneath the text, so an opaque background on the active line would hide it
 * there.
 */
const tinted = (colour: string, percent: number) => `color-mix(in srgb, var(--ad-${colour}) ${percent}%, transparent)`

/** The editor in the colours of the page, so that it follows the theme by itself. */
export const editorLook = EditorView.theme({
  '&': {
    height: '100%',
    fontSize: 'var(--ad-editor-text)',
    backgroundColor: 'var(--ad-canvas)',
    color: 'var(--ad-fg)',
  },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: "'IBM Plex Mono', monospace", lineHeight: '1.6' },
  '.cm-content': { caretColor: 'var(--ad-accent)', padding: '4px 0' },
  '.cm-cursor': { borderLeftColor: 'var(--ad-accent)', borderLeftWidth: '2px' },
  '.cm-gutters': { backgroundColor: 'var(--ad-canvas)', color: 'var(--ad-subtle)', border: 'none' },
  '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: tinted('fg', 5) },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': {
    backgroundColor: tinted('accent', 30),
  },
  '.cm-selectionMatch': { backgroundColor: tinted('accent', 15) },
  '.cm-searchMatch': { backgroundColor: tinted('warning', 25) },
  '.cm-searchMatch-selected': { backgroundColor: tinted('warning', 55) },
  '&.cm-focused .cm-matchingBracket': { backgroundColor: tinted('fg', 15) },
  '&.cm-focused .cm-nonmatchingBracket': { backgroundColor: tinted('error', 25) },
  '.cm-specialChar': { color: 'var(--ad-error)' },

  '.cm-panels': { backgroundColor: 'var(--ad-surface)', color: 'var(--ad-fg)' },
  '.cm-panels-top': { borderBottom: '1px solid var(--ad-border)' },
  '.cm-panel.cm-search, .cm-dialog': {
    display: 'flex',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: '4px 8px',
    padding: '8px 40px 8px 8px',
    fontFamily: "'IBM Plex Sans Variable', system-ui, sans-serif",
    fontSize: '12px',
  },
  // The two fields begin a row each, and what narrows the search comes last.
  '.cm-panel.cm-search br': { display: 'none' },
  '.cm-panel.cm-search .cm-textfield': { flex: '1 1 45%' },
  '.cm-panel.cm-search [name^=replace]': { order: 1 },
  '.cm-panel.cm-search [name=select]': { order: 2 },
  '.cm-panel.cm-search :is(input, button, label)': { margin: '0' },
  '.cm-panel.cm-search label': {
    order: 2,
    display: 'flex',
    alignItems: 'center',
    gap: '4px',
    minHeight: 'var(--ad-control)',
    fontSize: '12px',
  },
  '.cm-panel.cm-search input[type=checkbox]': { accentColor: 'var(--ad-accent)' },
  '.cm-textfield': {
    height: 'var(--ad-control)',
    width: '160px',
    padding: '0 8px',
    border: '1px solid var(--ad-border-strong)',
    borderRadius: '4px',
    backgroundColor: 'var(--ad-canvas)',
    fontSize: 'var(--ad-field-text)',
  },
  '.cm-button': {
    height: 'var(--ad-control)',
    padding: '0 8px',
    border: '1px solid var(--ad-border)',
    borderRadius: '4px',
    backgroundImage: 'none',
    backgroundColor: 'var(--ad-surface)',
    fontSize: '12px',
    '&:hover': { backgroundColor: tinted('fg', 6) },
    '&:active': { backgroundImage: 'none' },
  },
  '.cm-panel.cm-search [name=close], .cm-dialog-close': {
    top: '8px',
    right: '8px',
    width: 'var(--ad-control)',
    height: 'var(--ad-control)',
    color: 'var(--ad-muted)',
    fontSize: '18px',
  },
})
