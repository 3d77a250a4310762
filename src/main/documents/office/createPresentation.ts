/*
 * Lays out each slide as text boxes at fixed places and gives each box the largest type size at
 * which its texts fit by estimate, or fails if even the smallest is too large. Line breaks pass
 * through the library as a special character. The written package is then opened again to give the
 * notes a theme of their own, to drop entries for absent parts and to turn those characters into
 * real breaks.
 */
import type PptxGenJS from 'pptxgenjs'
import { OfficePackage } from './officePackage.ts'

export interface NewSlide {
  title: string
  body?: string | undefined
  bullets?: readonly string[] | undefined
  /** The notes for the speaker. */
  notes?: string | undefined
}

const TEXT_COLOR = '202B33'
const SMALLEST_POINTS = 8
/** Stands for a line break within a paragraph. The library knows none that PowerPoint reads. */
const LINE_BREAK = '\u2028'

export async function createPresentation(title: string, slides: readonly NewSlide[]): Promise<Uint8Array> {
  // Its types say that an import wraps it once more.
  const { default: Presentation } = (await import('pptxgenjs')) as unknown as typeof PptxGenJS
  const presentation = new Presentation()
  presentation.layout = 'LAYOUT_WIDE'
  presentation.title = title
  presentation.subject = title
  presentation.author = 'LoomDesk'
  for (const [index, { title: heading, body = '', bullets = [], notes }] of slides.entries()) {
    const slide = presentation.addSlide()
    // The estimate and the box use the same width and height, and the margin of 0 leaves all of
    // that to the text. The error counts slides from 1.
    const place = (texts: readonly string[], y: number, h: number, points: number) => {
      const fontSize = findFittingSize(texts, h, points)
      if (fontSize === undefined) throw new Error(`Slide ${index + 1} has more text than fits on it. Split it.`)
      return { x: 0.6, y, w: TEXT_INCHES, h, fontSize, fit: 'shrink', margin: 0 } as const
    }
    slide.background = { color: 'FFFFFF' }
    slide.addText(keepLines(heading), { ...place([heading], 0.4, 1, 30), bold: true, color: '245A81' })
    const text = { color: TEXT_COLOR, valign: 'top' } as const
    if (body !== '') {
      slide.addText(keepLines(body), { ...place([body], 1.6, bullets.length > 0 ? 2 : 4.8, 20), ...text })
    }
    if (bullets.length > 0) {
      // A body above ends at 3.6 inches, so the bullets start at 3.8. Without a body they take its
      // place and its full height.
      const [y, height] = body === '' ? ([1.6, 4.8] as const) : ([3.8, 2.7] as const)
      const items = bullets.map((bullet) => ({ text: keepLines(bullet), options: { bullet: { indent: 20 } } }))
      slide.addText(items, { ...place(bullets, y, height, 20), ...text })
    }
    slide.slideNumber = { x: 12, y: 7, w: 0.7, h: 0.25, fontSize: 10, color: '607080', align: 'right' }
    if (notes !== undefined) slide.addNotes(keepLines(notes))
  }
  const written = await presentation.write({ outputType: 'nodebuffer', compression: true })
  if (!Buffer.isBuffer(written)) throw new Error('PowerPoint generator did not return a binary buffer.')
  return mend((await OfficePackage.open(written))!)
}

const TEXT_INCHES = 12.1

/** Programs shrink a text only once somebody edits it, so it has to fit from the beginning. */
function findFittingSize(texts: readonly string[], inches: number, wanted: number): number | undefined {
  const lines = texts.flatMap((text) => text.split(/\r\n|\r|\n/)).map(measure)
  for (let points = wanted; points >= SMALLEST_POINTS; points--) {
    // The width of the box in letter heights: at 20 points, 871.2 points of width hold 43.56.
    const perLine = (TEXT_INCHES * 72) / points
    // Even an empty line takes up one.
    const count = lines.reduce((sum, width) => sum + Math.max(1, Math.ceil(width / perLine)), 0)
    // A line is 1.2 times as high as its type. A line of 2,500 Latin letters measures 1,400: at 14
    // points it makes 23 lines and 386.4 points, too much for the 345.6 of a box of 4.8 inches,
    // while 13 points give 21 lines and 327.6.
    if (count * points * 1.2 <= inches * 72) return points
  }
  return undefined
}

/** Measures a line in heights of its letters, rather too wide than too narrow. */
function measure(line: string): number {
  // This counts UTF-16 units, so an emoji made of two of them counts as two wide letters.
  const wide = line.match(/[\u2E80-\uFFFF]/g)?.length ?? 0
  return (line.length - wide) * 0.56 + wide
}

/**
 * The pair is tried first, or a Windows line end would become two breaks.
 */
function keepLines(text: string): string {
  return text.replaceAll(/\r\n|\r|\n/g, LINE_BREAK)
}

/** What the library writes makes PowerPoint offer a repair: parts that are not there, and notes with the theme of the slides. */
async function mend(file: OfficePackage): Promise<Uint8Array> {
  const notesMaster = 'ppt/notesMasters/_rels/notesMaster1.xml.rels'
  const [theme, notesTheme] = ['ppt/theme/theme1.xml', 'ppt/theme/theme2.xml']
  file.write(notesTheme, await file.readText(theme))
  file.write(notesMaster, (await file.readText(notesMaster)).replace('theme1.xml', 'theme2.xml'))
  const types = await file.readText('[Content_Types].xml')
  const listed = types.replaceAll(/<Override PartName="\/([^"]+)"[^>]*>/g, (entry, part: string) => {
    // The copied theme needs an entry too, and takes the content type of the first.
    if (part === theme) return entry + entry.replace(theme, notesTheme)
    return file.has(part) ? entry : ''
  })
  file.write('[Content_Types].xml', listed)
  for (const part of file.list()) {
    if (!/^ppt\/(?:notesSlides|slides)\/[^/]+\.xml$/.test(part)) continue
    const xml = await file.readText(part)
    file.write(part, xml.replaceAll(/<a:r>((?:(?!<a:t>).)*)<a:t>([^<]*)<\/a:t><\/a:r>/gs, breakLines))
  }
  return file.save()
}

/**
 * Repeats the run with its look for each line, as a break may stand only between runs. The text is
 * still escaped, as it was cut out of XML, and goes back unchanged. A run without a break comes
 * out as it was.
 */
function breakLines(_: string, look: string, text: string): string {
  return text
    .split(LINE_BREAK)
    .map((line) => `<a:r>${look}<a:t>${line}</a:t></a:r>`)
    .join('<a:br/>')
}
