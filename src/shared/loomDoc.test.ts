/*
 * Holds the reading, rendering and formatting of LoomDoc texts to exact results. The tables pair a
 * source with its expected errors or its formatted text, and the last test runs all three
 * functions over very long lines.
 */
import { expect, test } from 'vitest'
import { formatLoomDoc, parseLoomDoc, renderLoomDoc } from './loomDoc.ts'

test.each<[name: string, source: string, errors: string[]]>([
  ['plain markdown', '# Title\n\n[site](https://a.example) ![plan](img/plan.png)\n:::callout\n:::', []],
  ['an open frontmatter', '---\nversion: 2\n', ['1 El frontmatter no tiene cierre ---']],
  [
    'a frontmatter',
    '---\nversion: 2\n\nTitle: x\nurl: https://a.example\n---',
    [
      '3 Entrada de frontmatter inválida',
      '4 Clave de frontmatter inválida: Title',
      '1 Versión LoomDoc no soportada: 2',
    ],
  ],
  [
    'active content, once a line',
    'a {{ b }} </IFRAME>',
    ['1 HTML ejecutable, plantilla o contenido activo no permitido'],
  ],
  [
    'links',
    'text\n[a](../b) ![c]( /d ) [e](DATA:f) [g](file:../h)',
    [
      '2 Referencia fuera de docs/: ../b',
      '2 Referencia fuera de docs/: /d',
      '2 Protocolo no permitido en enlace: DATA:f',
      '2 Protocolo no permitido en enlace: file:../h',
      '2 Referencia fuera de docs/: file:../h',
    ],
  ],
  ['a directive', ' ::: chart wide\r\n:::', ['1 Directiva LoomDoc desconocida: chart']],
])('what is wrong with %s is said with its line', (_name, source, errors) => {
  expect(parseLoomDoc(source).errors.map(({ line, message }) => `${line} ${message}`)).toEqual(errors)
})

test('headings have ids of their own, and are those that the pattern of the dialect finds', () => {
  const lines = [
    '## Año 1',
    '#### Four',
    '#Glued',
    '## Año 1 ##',
    '# C#',
    '### ## ##',
    '# #',
    '#   ',
    '# ',
    '## Año 1',
    '#\ta \r',
  ]
  const { headings } = parseLoomDoc(lines.join('\n')).document
  // parseLoomDoc reads headings without this pattern, so the test holds the two against each
  // other.
  const pattern = /^(#{1,3})\s+(.+?)\s*#*\s*$/
  const expected = lines.flatMap((line, index) => {
    const [, marks, text] = pattern.exec(line) ?? []
    // A heading may have an empty text, as "#" with three blanks does, so only undefined means no
    // match.
    return marks && text !== undefined ? [{ level: marks.length, text: text.trim(), line: index + 1 }] : []
  })
  expect(headings).toMatchObject(expected)
  expect(headings.slice(0, 3).map(({ id }) => id)).toEqual(['año-1', 'año-1-1', 'c'])
  expect(headings.find(({ line }) => line === 10)?.id).toBe('año-1-2')
})

test('directives become tables and quotes, and unknown ones stay', () => {
  const source = [
    'before',
    ':::metrics',
    '- value: 42',
    '  label: People',
    '- value: 7',
    '- value: 42',
    ':::',
    '::: callout title="Note"',
    '  Mind this.',
    ':::',
    ':::',
    '::: chart wide',
    ' 1',
  ]
  // The second 42 has no label line and takes the one of the first, while 7 stays without. The
  // chart is unknown and open to the end, so it is kept and gets a closing line.
  expect(renderLoomDoc(source.join('\r\n')).split('\n')).toEqual([
    'before',
    '| Value | Label |',
    '| --- | --- |',
    '| 42 | People |',
    '| 7 |  |',
    '| 42 | People |',
    '> **Note**',
    '> Mind this.',
    ':::',
    ':::chart wide',
    ' 1',
    ':::',
  ])
})

test.each([
  ['# Title  \r\n\n\n\ntext\t', '# Title\n\ntext\n'],
  ['\n\na\rb\n\n', '\na\nb\n'],
  [' \n\t\n', ''],
])('%j is formatted as %j, which stays', (source, formatted) => {
  expect(formatLoomDoc(source)).toBe(formatted)
  // Formatting its own result must change nothing.
  expect(formatLoomDoc(formatted)).toBe(formatted)
})

test('a line of megabytes is no standstill', () => {
  const long = 1_000_000
  // Each line has a long run that invites a pattern to start over at every character. With a
  // million characters, work that grows with the square would practically never end.
  const lines = [`# a${' '.repeat(long)}b`, `# ${'#'.repeat(long)}a`, '['.repeat(long), '[a]('.repeat(long / 4)]
  const source = lines.join('\n')
  expect(parseLoomDoc(source).document.headings).toHaveLength(2)
  expect(renderLoomDoc(source)).toBe(source)
  expect(formatLoomDoc(source)).toBe(`${source}\n`)
})
