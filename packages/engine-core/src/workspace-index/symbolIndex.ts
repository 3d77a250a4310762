import { canDeclare, type DeclaredSymbol, readDeclarations } from './declarations.ts'
import { getFileIndex } from './fileIndex.ts'
import { type FolderChanges, WatchedFolders } from './watchedFolders.ts'

const DEFAULT_MAX_RESULTS = 200
const FILES_AT_ONCE = 500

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
  const symbols = canDeclare(path) ? await readAll(cwd, path) : await folders.get(cwd).list(path)
  const needle = name.toLowerCase()
  return symbols
    .map((symbol) => ({ symbol, score: scoreText(symbol.name, needle) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || comparePlaces(a.symbol, b.symbol))
    .slice(0, DEFAULT_MAX_RESULTS)
    .map(({ symbol }) => symbol)
}

async function readAll(cwd: string, file: string): Promise<FoundSymbol[]> {
  const found: FoundSymbol[] = []
  for await (const symbol of readDeclarations(cwd, [file])) found.push(symbol)
  return found
}

/** What each file declares. It is read once, and then again for each file that has changed. */
class SymbolIndex {
  readonly #cwd: string
  #symbols = new Map<string, DeclaredSymbol[]>()
  /** Files and folders that have changed; nothing when that could be all. */
  #changed: Set<string> | undefined
  #isWatched = false
  #update: Promise<void> = Promise.resolve()

  constructor(cwd: string) {
    this.#cwd = cwd
  }

  async list(folder: string): Promise<FoundSymbol[]> {
    this.#update = this.#update.catch(() => {}).then(() => this.#readChanged())
    await this.#update
    const isIn = (path: string) => folder === '' || path.startsWith(`${folder}/`)
    return [...this.#symbols].flatMap(([path, symbols]) =>
      isIn(path) ? symbols.map((symbol) => ({ ...symbol, path })) : [],
    )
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
        this.#symbols = new Map()
        await this.#read()
      } else if (changed.size > 0) {
        const hasChanged = (file: string) => listPlaces(file).some((place) => changed.has(place))
        for (const file of this.#symbols.keys()) if (hasChanged(file)) this.#symbols.delete(file)
        const files = (await getFileIndex(this.#cwd)).filter((file) => canDeclare(file) && hasChanged(file))
        for (let at = 0; at < files.length; at += FILES_AT_ONCE) await this.#read(files.slice(at, at + FILES_AT_ONCE))
      }
    } catch (error) {
      this.#changed = undefined
      throw error
    }
  }

  async #read(files?: readonly string[]): Promise<void> {
    for await (const { path, ...symbol } of readDeclarations(this.#cwd, files)) {
      const known = this.#symbols.get(path)
      if (known) known.push(symbol)
      else this.#symbols.set(path, [symbol])
    }
  }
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
