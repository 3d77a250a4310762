/**
 * Holds the designs that come with the program, as one shared HTML template, one shared base style
 * sheet and a few short additions. A design has only an id and its additional CSS, which relies on
 * coming after the base sheet: with equal specificity the later rule wins. The lists below are
 * joined into `BUILTIN_DESIGNS`, where order matters because the first entry is the default.
 */
interface BuiltinDesign {
  id: string
  /** CSS that goes behind `BUILTIN_STYLES`. */
  styles: string
}

/**
 * The title goes in twice, as the page title and as the visible heading; the content goes in once,
 * inside `article`, which the base styles use to drop the top margin of its first element.
 */
export const BUILTIN_TEMPLATE = `<!doctype html>
<html>
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>{{titulo}}</title>
  </head>
  <body>
    <main>
      <header class="document-title"><h1>{{titulo}}</h1></header>
      <article>{{contenido}}</article>
    </main>
  </body>
</html>
`

export const BUILTIN_STYLES = `
@page { size: A4; margin: 20mm 18mm; }
:root { --loom-accent: #245b91; color: #1c2024; background: #fff; font: 16px/1.6 system-ui, sans-serif; }
* { box-sizing: border-box; }
body { margin: 0; }
main { max-width: 50rem; margin: 0 auto; padding: 3rem 1.5rem; overflow-wrap: break-word; }
h1, h2, h3, h4 { line-height: 1.25; margin: 1.8em 0 0.5em; text-wrap: balance; }
.document-title { margin-bottom: 2.5rem; }
.document-title h1 { margin: 0; font-size: 2.1rem; }
article > :first-child { margin-top: 0; }
a { color: var(--loom-accent); }
img, svg { max-width: 100%; height: auto; }
figure { margin: 1.5em 0; }
figcaption { color: #5b646d; font-size: 0.875em; }
table { width: 100%; border-collapse: collapse; margin: 1.25em 0; font-variant-numeric: tabular-nums; }
th, td { padding: 0.5em 0.75em; border-bottom: 1px solid #d5d9de; text-align: left; vertical-align: top; }
th { border-bottom: 2px solid var(--loom-accent); }
pre, code { font-family: ui-monospace, monospace; font-size: 0.9em; }
pre { padding: 0.9em 1.1em; background: #f4f6f8; white-space: pre-wrap; }
blockquote { margin: 1.25em 0; padding-left: 1em; border-left: 3px solid var(--loom-accent); color: #4a5259; }
@media print {
  main { max-width: none; padding: 0; }
  h1, h2, h3, h4 { break-after: avoid; }
  thead { display: table-header-group; }
  tr, figure { break-inside: avoid; }
}
`

/**
 * This list comes first in `BUILTIN_DESIGNS`, so its first entry, `report`, is the default and
 * moving it changes that.
 */
const plainDesigns: readonly BuiltinDesign[] = [
  {
    id: 'report',
    styles: `
.document-title { padding-bottom: 1rem; border-bottom: 3px solid var(--loom-accent); }
h2, h3 { color: var(--loom-accent); }
`,
  },
  {
    id: 'letter',
    styles: `
main { max-width: 42rem; }
.document-title h1 { font-size: 1.25rem; }
h2 { font-size: 1.1rem; }
`,
  },
]

/** Styles for texts that are read from beginning to end. */
const EDITORIAL_STYLES = `
:root { --loom-side-rule: 3px; }
article p { max-width: 68ch; }
li::marker, .badge { color: var(--loom-accent); }
.badge { padding: 0.1em 0.5em; border: 1px solid; border-radius: 1em; font-size: 0.8em; }
aside, .note { margin: 1.5em 0; padding-left: 1em; border-left: var(--loom-side-rule) solid var(--loom-accent); }
@media print {
  h2, h3 { break-after: avoid; }
  figure { break-inside: avoid; }
}
`

/**
 * Each entry puts its own rules behind `EDITORIAL_STYLES` to override them: `magazine` widens the
 * side rule from 3px to 6px, while `essay` keeps 3px. The 17px root size of `essay` also enlarges
 * everything given in rem.
 */
const editorialDesigns: readonly BuiltinDesign[] = [
  {
    id: 'essay',
    styles: `${EDITORIAL_STYLES}
:root { font-family: Georgia, "Times New Roman", serif; font-size: 17px; }
.document-title { text-align: center; }
`,
  },
  {
    id: 'magazine',
    styles: `${EDITORIAL_STYLES}
:root { --loom-side-rule: 6px; }
.document-title h1 { color: var(--loom-accent); font-size: 2.8rem; line-height: 1.1; }
`,
  },
]

/** The first one is what people get who choose none. */
export const BUILTIN_DESIGNS: readonly BuiltinDesign[] = [...plainDesigns, ...editorialDesigns]
