import { setImmediate } from 'node:timers/promises'
import { canDeclare, type DeclaredSymbol, readDeclarations } from './declarations.ts'
import { getFileIndex } from './fileIndex.ts'
import { type FolderChanges, WatchedFolders } from './watchedFolders.ts'

const DEFAULT_MAX_RESULTS = 200
const FILES_AT_ONCE = 500
/** Reading so many symbols, or searching so many characters, takes some milliseconds. Then the event loop gets its turn. */
const SYMBOLS_AT_ONCE = 1_000
const CHARS_AT_ONCE = 500_000
/** The most that the indexes of all folders may take together. */
const MAX_CHARS = 50_000_000

export interface FoundSymbol extends DeclaredSymbol {
  path: string
}

interface SymbolQuery {
  /** A file or a folder, relative with "/"; everything when empty. */
  path: string
  /** What the name contains, whatever its capitals. */
  name?: string
}

/** Finds what the sources of a workspace declare. The names that fit best come first. */
export async function findSymbols(cwd: string, { path, name = '' }: SymbolQuery): Promise<FoundSymbol[]> {
  const files = canDeclare(path) ? await readFiles(cwd, [path]) : await listKnown(cwd, path)
  const needle = name.toLowerCase()
  let found: ScoredSymbol[] = []
  let chars = 0
  for (const [file, text] of files) {
    chars += text.length
    if (chars > CHARS_AT_ONCE) {
      chars = 0
      await setImmediate()
    }
    if (!text.toLowerCase().includes(needle)) continue
    for (const symbol of parseSymbols(text)) {
      const score = scoreText(symbol.name, needle)
      if (score > 0) found.push({ symbol: { path: file, ...symbol }, score })
    }
    if (found.length > DEFAULT_MAX_RESULTS * 10) found = keepBest(found)
  }
  return keepBest(found).map(({ symbol }) => symbol)
}

interface ScoredSymbol {
  symbol: FoundSymbol
  score: number
}

function keepBest(found: readonly ScoredSymbol[]): ScoredSymbol[] {
  return found.toSorted((a, b) => b.score - a.score || comparePlaces(a.symbol, b.symbol)).slice(0, DEFAULT_MAX_RESULTS)
}

async function listKnown(cwd: string, folder: string): Promise<FileSymbols[]> {
  const files = await folders.get(cwd).list(folder)
  folders.shrink(MAX_CHARS, (index) => index.size)
  return files
}

/**
 * The path of a file, and what it declares, a line for each symbol. The garbage collector would stop the application for a
 * million objects.
 */
type FileSymbols = readonly [path: string, text: string]

function formatSymbol({ name, kind, line, exported }: DeclaredSymbol): string {
  return `${name}\t${kind}\t${line}\t${exported}\n`
}

function parseSymbols(text: string): DeclaredSymbol[] {
  const lines = text.split('\n').slice(0, -1)
  return lines.map((symbol) => {
    const [name = '', kind = '', line, exported] = symbol.split('\t')
    return { name, kind, line: Number(line), exported: exported === 'true' }
  })
}

/** What each file declares. It is read once, and then again for each file that has changed. */
class SymbolIndex {
  readonly #cwd: string
  #symbols = new Map<string, string>()
  /** Files and folders that have changed; nothing when that could be all. */
  #changed: Set<string> | undefined
  #isWatched = false
  #update: Promise<void> = Promise.resolve()

  constructor(cwd: string) {
    this.#cwd = cwd
  }

  get size(): number {
    return this.#symbols.values().reduce((size, text) => size + text.length, 0)
  }

  async list(folder: string): Promise<FileSymbols[]> {
    this.#update = this.#update.catch(() => {}).then(() => this.#readChanged())
    await this.#update
    return [...this.#symbols].filter(([path]) => folder === '' || path.startsWith(`${folder}/`))
  }

  follow(changes: FolderChanges): void {
    this.#isWatched = true
    if (changes === 'rescan') this.#changed = undefined
    else for (const { path } of changes) this.#changed?.add(path)
  }

  async #readChanged(): Promise<void> {
    const changed = this.#isWatched ? this.#changed : undefined
    this.#changed = new Set()
    try {
      if (!changed) {
        this.#symbols = await readFiles(this.#cwd)
      } else if (changed.size > 0) {
        const hasChanged = (file: string) => listPlaces(file).some((place) => changed.has(place))
        for (const file of this.#symbols.keys()) if (hasChanged(file)) this.#symbols.delete(file)
        const files = (await getFileIndex(this.#cwd)).filter((file) => canDeclare(file) && hasChanged(file))
        for (let at = 0; at < files.length; at += FILES_AT_ONCE) {
          const read = await readFiles(this.#cwd, files.slice(at, at + FILES_AT_ONCE))
          for (const [file, text] of read) this.#symbols.set(file, text)
        }
      }
    } catch (error) {
      this.#changed = undefined
      throw error
    }
  }
}

/** Reads the symbols of the named files, or of all files of the folder. */
async function readFiles(cwd: string, files?: readonly string[]): Promise<Map<string, string>> {
  const read = new Map<string, string>()
  let file = ''
  let lines: string[] = []
  let count = 0
  const finishFile = () => {
    if (lines.length > 0) read.set(file, (read.get(file) ?? '') + lines.join(''))
    lines = []
  }
  // Declarations arrive grouped by file.
  for await (const { path, ...symbol } of readDeclarations(cwd, files)) {
    if (path !== file) finishFile()
    file = path
    lines.push(formatSymbol(symbol))
    count += 1
    if (count % SYMBOLS_AT_ONCE === 0) await setImmediate()
  }
  finishFile()
  return read
}

const folders = new WatchedFolders((cwd) => new SymbolIndex(cwd))

function scoreText(text: string, needle: string): number {
  const lower = text.toLowerCase()
  if (lower === needle) return 10
  if (lower.startsWith(needle)) return 5
  return lower.includes(needle) ? 2 : 0
}

function comparePlaces(a: FoundSymbol, b: FoundSymbol): number {
  if (a.path === b.path) return a.line - b.line
  return a.path < b.path ? -1 : 1
}

/** The path itself and all folders above it. */
function listPlaces(path: string): string[] {
  const names = path.split('/')
  return names.map((_, index) => names.slice(0, index + 1).join('/'))
}
