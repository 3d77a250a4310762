/** The look of a document that has none of its own, except perhaps an accent colour. */
export const LOOM_BASE_LAYOUT = {
  template: `<!doctype html>
<html>
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>{{titulo}}</title>
  </head>
  <body>
    <main>
      <h1>{{titulo}}</h1>
      {{contenido}}
    </main>
  </body>
</html>
`,
  styles: `
@page { size: A4; margin: 20mm 18mm; }
:root { color: #1c2024; background: #fff; font: 16px/1.6 system-ui, sans-serif; }
body { margin: 0; }
main { max-width: 46rem; margin: 0 auto; padding: 2.5rem 1.5rem; overflow-wrap: break-word; }
h1, h2, h3, h4 { line-height: 1.25; margin: 1.8em 0 0.5em; }
h1, h2, h3 { color: var(--loom-accent, inherit); }
main > :first-child { margin-top: 0; }
img { max-width: 100%; height: auto; }
a { color: var(--loom-accent, #0b62c4); }
table { border-collapse: collapse; margin: 1em 0; }
th, td { border: 1px solid #d5d9de; padding: 0.35em 0.7em; text-align: left; vertical-align: top; }
td > p, th > p { margin: 0; }
pre, code { font-family: ui-monospace, monospace; font-size: 0.9em; }
pre { overflow-x: auto; padding: 0.8em 1em; background: #f4f6f8; }
blockquote { margin: 1em 0; padding-left: 1em; border-left: 3px solid var(--loom-accent, #d5d9de); color: #4a5259; }
@media print { main { max-width: none; padding: 0; } }
`,
}
