/*
 * Reads and edits the parts of an xlsx package as text, without building a model of the workbook.
 * Opening follows the package relations to the main part and keeps its XML and its relations in
 * memory. Listing works on these copies, and adding a sheet changes them. They reach the package
 * only on saving, which also drops the calculation chain and asks for a full recalculation. The
 * functions at the end find tags by pattern and turn relation targets into package paths.
 */
import { posix } from 'node:path'
import { utils, write } from '@e965/xlsx'
import { CellStyles } from './cellStyles.ts'
import { OfficePackage } from './officePackage.ts'
import { escapeXml, readAttribute, setAttribute } from './xml.ts'

interface SheetPart {
  name: string
  /** The path of the part that holds its cells. */
  path: string
}

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const SHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml'

/** The parts of an xlsx file that say what it consists of. */
export class Workbook {
  readonly package: OfficePackage
  readonly #path: string
  /**
   * This and `#relations` are working copies. Between `addSheet` and `save` they are ahead of the
   * package, so read them here and not from its parts.
   */
  #xml: string
  #relations: string

  private constructor(opened: OfficePackage, { path, xml, relations }: Record<'path' | 'xml' | 'relations', string>) {
    this.package = opened
    this.#path = path
    this.#xml = xml
    this.#relations = relations
  }

  /** Answers nothing for what is no such package, such as an old .xls file. */
  static async open(bytes: Uint8Array): Promise<Workbook | undefined> {
    const opened = await OfficePackage.open(bytes)
    if (!opened?.has('_rels/.rels')) return undefined
    const main = listTags(await opened.readText('_rels/.rels'), 'Relationship').find((tag) =>
      readAttribute(tag, 'Type')?.endsWith('/officeDocument'),
    )
    // Targets come as "/xl/workbook.xml" or "xl/workbook.xml", while package paths have no leading
    // slash. Without a main relation the path is undefined, and the next line gives up.
    const path = readAttribute(main ?? '', 'Target')?.replace(/^\//, '')
    // The main part of a binary .xlsb workbook ends in .bin, so it is turned away here.
    if (!path?.endsWith('.xml') || !opened.has(path)) return undefined
    const xml = await opened.readText(path)
    // Word and PowerPoint files have an officeDocument relation too. Only a workbook has a
    // `sheets` element, with or without a namespace prefix.
    if (!/<(?:\w+:)?sheets\b/.test(xml)) return undefined
    return new Workbook(opened, { path, xml, relations: await opened.readText(relationsOf(path)) })
  }

  static async create(sheetName: string): Promise<Workbook> {
    const book = utils.book_new()
    utils.book_append_sheet(book, {}, sheetName)
    // The new book takes the same way in as an existing one, so both begin in the same state. The
    // assertion relies on the written file passing the checks of `open`.
    return (await Workbook.open(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx' }))))!
  }

  get is1904(): boolean {
    const [properties] = listTags(this.#xml, 'workbookPr')
    return /^(?:1|true)$/.test(readAttribute(properties ?? '', 'date1904') ?? '')
  }

  /** Lists the sheets with cells, in the order of their tabs. */
  listSheets(): SheetPart[] {
    // Maps relation ids to part paths. Only worksheets get in, so the tab of a chart sheet finds
    // no path below and is left out.
    const targets = new Map(
      listTags(this.#relations, 'Relationship')
        .filter((tag) => readAttribute(tag, 'Type')?.endsWith('/worksheet'))
        .map((tag) => [readAttribute(tag, 'Id'), this.#resolve(readAttribute(tag, 'Target') ?? '')]),
    )
    return listTags(this.#xml, 'sheet').flatMap((tag) => {
      // The prefix of the relationship id is free, commonly `r:id`, and `addSheet` writes
      // `loom:id`. The required colon keeps `sheetId` from matching.
      const path = targets.get(readAttribute(tag, String.raw`\w+:id`))
      return path?.endsWith('.xml') ? { name: readAttribute(tag, 'name') ?? '', path } : []
    })
  }

  /** The tables of a sheet, by their parts. */
  async listTables(sheetPath: string): Promise<string[]> {
    const relations = relationsOf(sheetPath)
    if (!this.package.has(relations)) return []
    return listTags(await this.package.readText(relations), 'Relationship')
      .filter((tag) => readAttribute(tag, 'Type')?.endsWith('/table'))
      .map((tag) => resolvePart(sheetPath, readAttribute(tag, 'Target') ?? ''))
  }

  async readStyles(): Promise<CellStyles> {
    const tag = listTags(this.#relations, 'Relationship').find((one) => readAttribute(one, 'Type')?.endsWith('/styles'))
    const path = tag && this.#resolve(readAttribute(tag, 'Target') ?? '')
    return new CellStyles(path !== undefined && this.package.has(path) ? await this.package.readText(path) : '')
  }

  async addSheet(name: string): Promise<SheetPart> {
    // These are Excel's own limits for sheet names. The check runs before anything is changed, so
    // a refused name leaves the workbook as it was.
    if (name.length > 31 || /[[\]:*?/\\]|^'|'$/.test(name)) throw new Error(`A sheet cannot be called "${name}".`)
    const ids = listTags(this.#xml, 'sheet').map((tag) => Number(readAttribute(tag, 'sheetId')))
    const id = Math.max(0, ...ids) + 1
    // The sheet id and the file number can part ways. With sheet ids 1 and 4 the new id is 5, and
    // if worksheets/sheet5.xml is taken, the file becomes sheet6.xml while the id stays 5.
    let file = id
    while (this.package.has(this.#resolve(`worksheets/sheet${file}.xml`))) file++
    const target = `worksheets/sheet${file}.xml`
    const path = this.#resolve(target)
    const relation = `loom${file}`
    const prefix = /<((?:\w+:)?)sheets\b/.exec(this.#xml)![1]
    // The element declares its own `loom` namespace, so it works whatever prefix the workbook uses
    // for relationships. The element itself must share the prefix of `sheets`.
    const sheet = `<${prefix}sheet xmlns:loom="${RELATIONSHIPS}" name="${escapeXml(name)}" sheetId="${id}" loom:id="${relation}"/>`
    // A function as replacement keeps a `$&` in the sheet name from being read as a pattern. The
    // sheet lands before the closing tag, as the last tab.
    this.#xml = this.#xml.replace(`</${prefix}sheets>`, (end) => sheet + end)
    this.#relations = this.#relations.replace(
      '</Relationships>',
      (end) => `<Relationship Id="${relation}" Type="${RELATIONSHIPS}/worksheet" Target="${target}"/>${end}`,
    )
    await this.#changeTypes((types) =>
      types.replace('</Types>', (end) => `<Override PartName="/${path}" ContentType="${SHEET_TYPE}"/>${end}`),
    )
    const namespace = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
    this.package.write(path, `<worksheet xmlns="${namespace}"><sheetData/></worksheet>`)
    return { name, path }
  }

  /** Lets every program work out all formulas when it opens the file. The order in which they were worked out is void. */
  async save(): Promise<Uint8Array> {
    const chain = listTags(this.#relations, 'Relationship').find((tag) =>
      readAttribute(tag, 'Type')?.endsWith('/calcChain'),
    )
    if (chain) {
      const path = this.#resolve(readAttribute(chain, 'Target') ?? '')
      // The relation, the part and its content type go together, since a package must not refer to
      // a part that is gone.
      this.#relations = this.#relations.replace(chain, '')
      this.package.remove(path)
      await this.#changeTypes((types) =>
        listTags(types, 'Override')
          .filter((tag) => readAttribute(tag, 'PartName') === `/${path}`)
          .reduce((text, tag) => text.replace(tag, ''), types),
      )
    }
    this.package.write(this.#path, askForCalculation(this.#xml))
    this.package.write(relationsOf(this.#path), this.#relations)
    return this.package.save()
  }

  #resolve(target: string): string {
    return resolvePart(this.#path, target)
  }

  async #changeTypes(change: (types: string) => string): Promise<void> {
    this.package.write('[Content_Types].xml', change(await this.package.readText('[Content_Types].xml')))
  }
}

function askForCalculation(xml: string): string {
  const [known] = listTags(xml, 'calcPr')
  // `setAttribute` removes the old value first, so `fullCalcOnLoad="0"` turns into "1" and does
  // not appear twice.
  if (known) return xml.replace(known, () => setAttribute(known, 'fullCalcOnLoad', '1'))
  // The elements of a workbook have a fixed order.
  const [before] =
    xml.match(
      /<\/(?:\w+:)?(?:definedNames|externalReferences|functionGroups|sheets)>(?![^]*<\/(?:\w+:)?(?:definedNames|externalReferences|functionGroups)>)/,
    ) ?? []
  const prefix = /<((?:\w+:)?)sheets\b/.exec(xml)![1]
  // The pattern takes the last of these closing tags. With `sheets` followed by `definedNames`,
  // `calcPr` goes after `definedNames`.
  return before ? xml.replace(before, () => `${before}<${prefix}calcPr fullCalcOnLoad="1"/>`) : xml
}

/** The opening tags of all elements of a name. */
export function listTags(xml: string, name: string): string[] {
  // After the name there must be a space or the end of the tag, so "sheet" does not find
  // `<sheets>`.
  return xml.match(new RegExp(String.raw`<(?:\w+:)?${name}(?:\s[^>]*)?>`, 'g')) ?? []
}

function relationsOf(path: string): string {
  // "xl/workbook.xml" gives "xl/_rels/workbook.xml.rels".
  return posix.join(posix.dirname(path), '_rels', `${posix.basename(path)}.rels`)
}

function resolvePart(from: string, target: string): string {
  // From "xl/worksheets/sheet1.xml", both "../tables/table1.xml" and "/xl/tables/table1.xml" lead
  // to "xl/tables/table1.xml".
  return target.startsWith('/') ? target.slice(1) : posix.join(posix.dirname(from), target)
}
