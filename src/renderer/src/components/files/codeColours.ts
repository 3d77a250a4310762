import { HighlightStyle } from '@codemirror/language'
import { tags } from '@lezer/highlight'

/** The colours of code, the same as in the conversation. */
export const codeColours = HighlightStyle.define([
  { tag: [tags.keyword, tags.tagName, tags.heading, tags.meta, tags.standard(tags.name)], color: 'var(--ad-accent)' },
  {
    tag: [tags.string, tags.number, tags.bool, tags.null, tags.atom, tags.regexp, tags.escape],
    color: 'var(--ad-code)',
  },
  { tag: tags.comment, color: 'var(--ad-subtle)', fontStyle: 'italic' },
  { tag: tags.inserted, color: 'var(--ad-success)' },
  { tag: tags.deleted, color: 'var(--ad-error)' },
  { tag: tags.heading, fontWeight: '600' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strong, fontWeight: '600' },
])
