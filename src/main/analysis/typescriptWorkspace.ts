import { existsSync, realpathSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { isPathInside, toSlashes } from '@loomdesk/engine-shared'
import { getTouchingPropertyName, type Node, type SourceFile } from 'typescript/ast'
import {
  API,
  type Diagnostic as CompilerDiagnostic,
  DiagnosticCategory,
  flattenDiagnosticMessage,
  type Program,
  type Snapshot,
} from 'typescript/async'
import type { AnalysisInput, AnalysisResult, Diagnostic, Reference, SourceSymbol } from './analysisProtocol.ts'
import { listDeclarations } from './listDeclarations.ts'
import {
  confineSource,
  findConfiguration,
  findProject,
  listLooseSources,
  looseOptions,
  readConfiguration,
  refuseFaults,
} from './typescriptProject.ts'

const ERROR: number = DiagnosticCategory.Error

/** The files whose declarations count without being imported. Others would only repeat each other's names. */
const DECLARATION_FILES = ['**/*.d.ts', '**/*.d.mts', '**/*.d.cts']

/** The compiler found no module, or none with types. */
const MISSING_MODULE_CODES = new Set([2307, 2688, 2792, 2875, 7016])

/**
 * Looks into the TypeScript and JavaScript sources of one workspace, as they are at each question. It writes nothing and runs
 * no code of the project: neither its own compiler nor the plug-ins that its settings name.
 */
export class TypeScriptWorkspace {
  /** The path by which callers name the folder, with its links. */
  readonly #folder: string
  readonly #root: string
  readonly #api: API
  #snapshot: Snapshot | undefined

  constructor(folder: string) {
    this.#folder = resolve(folder)
    this.#root = realpathSync.native(folder)
    this.#api = new API({ cwd: this.#root })
  }

  async analyze(input: AnalysisInput): Promise<AnalysisResult> {
    const path = relative(this.#folder, resolve(this.#folder, input.path))
    this.#snapshot ??= await this.#api.createSnapshot()
    if (input.operation === 'prepare') {
      await this.#prepare(resolve(this.#root, path))
      return []
    }
    const file = await confineSource(path, this.#root)
    if (input.operation === 'symbols') return this.#listSymbols(file, input.query)
    const project = await findProject(this.#api, file, this.#root)
    const program = await (project ? this.#openProject(project) : this.#createLooseProgram(file, input.operation))
    const analyses = {
      diagnostics: (): Promise<AnalysisResult> => listDiagnostics(program, file),
      errors: () => listErrors(program, file, project),
      references: () => this.#listReferences(program, file, input),
    }
    try {
      return await analyses[input.operation]()
    } finally {
      if (!project) await program.dispose()
    }
  }

  close(): Promise<void> {
    return this.#api.close()
  }

  async #prepare(file: string): Promise<void> {
    const configuration = await findConfiguration(file, this.#root)
    if (!configuration) return
    await readConfiguration(this.#api, configuration)
    const program = await this.#openProject(configuration)
    // The compiler does much of its work only when it is asked.
    await program.getGlobalDiagnostics()
  }

  /** Lists what a file declares, whatever its project is like. */
  async #listSymbols(file: string, query?: string): Promise<SourceSymbol[]> {
    await using source = await this.#api.createSourceFileFromFile(toSlashes(file))
    return listDeclarations(source.sourceFile, query)
  }

  async #openProject(configuration: string): Promise<Program> {
    const name = toSlashes(configuration)
    const known = this.#snapshot?.getConfiguredProject(name)
    // Without `ensurePrograms`, it would answer from the files as they were.
    const changes = known ? { ensurePrograms: [known.id] } : { openProjects: [name] }
    const before = this.#snapshot
    this.#snapshot = await before?.update({ ...changes, fileNotifications: { invalidateAll: true } })
    await before?.dispose()
    const project = this.#snapshot?.getConfiguredProject(name)
    if (!project) throw new Error(`The compiler could not open ${configuration}`)
    refuseFaults(await project.program.getConfigFileParsingDiagnostics(), configuration)
    return project.program
  }

  async #createLooseProgram(file: string, operation: AnalysisInput['operation']): Promise<Program> {
    const include = operation === 'references' ? ['**/*'] : DECLARATION_FILES
    // Errors that nobody has asked for are those of syntax alone here.
    const siblings = operation === 'errors' ? [] : await listLooseSources(this.#api, this.#root, include)
    return this.#api.createProgram([...new Set([toSlashes(file), ...siblings])], looseOptions)
  }

  async #listReferences(program: Program, file: string, { line, character }: AnalysisInput): Promise<Reference[]> {
    const source = await requireSource(program, file)
    const position = findPosition(source, line, character)
    const node = getTouchingPropertyName(source, position)
    const entries = await program.getProject().languageService.getReferencedSymbolsForNode(node, position)
    const found = new Map<string, Reference>()
    for (const handle of entries.flatMap(({ references }) => references)) {
      const reference = await handle.resolve()
      if (!reference) continue
      const place = describePlace(reference)
      // A package may lie above the workspace.
      if (isPathInside(this.#root, place.file)) found.set(`${place.file}:${place.line}:${place.character}`, place)
    }
    return [...found.values()]
  }
}

async function listDiagnostics(program: Program, file: string): Promise<Diagnostic[]> {
  const name = toSlashes(file)
  return [
    ...(await program.getProgramDiagnostics()),
    ...(await program.getSyntacticDiagnostics(name)),
    ...(await program.getSemanticDiagnostics(name)),
  ].map(describeDiagnostic)
}

/**
 * The errors that the file's author has to answer for. Types say nothing where the project has no settings, or ones that this
 * compiler does not know, or where its packages are not installed: every file would be full of errors then.
 */
async function listErrors(program: Program, file: string, project: string | undefined): Promise<Diagnostic[]> {
  const name = toSlashes(file)
  const syntax = await program.getSyntacticDiagnostics(name)
  if (!project || syntax.length > 0 || (await program.getProgramDiagnostics()).length > 0) {
    return syntax.map(describeDiagnostic)
  }
  const found = (await program.getSemanticDiagnostics(name)).map(describeDiagnostic)
  const lacksModules = found.some(({ code }) => MISSING_MODULE_CODES.has(code))
  return lacksModules && !hasInstalledPackages(dirname(file))
    ? []
    : found.filter(({ severity }) => severity === 'error')
}

function describeDiagnostic(found: CompilerDiagnostic): Diagnostic {
  const { category, code, fileName, startPosition } = found
  return {
    severity: category === ERROR ? 'error' : 'warning',
    code,
    message: flattenDiagnosticMessage(found, '\n'),
    ...(fileName !== undefined && { file: fileName }),
    ...(startPosition && { line: startPosition.line, character: startPosition.character }),
  }
}

async function requireSource(program: Program, file: string): Promise<SourceFile> {
  const source = await program.getSourceFile(toSlashes(file))
  if (!source) throw new Error(`The compiler could not read ${file}`)
  return source
}

function findPosition(source: SourceFile, line: number | undefined, character: number | undefined): number {
  if (line === undefined || character === undefined) {
    throw new Error('LSP references require zero-based line and character')
  }
  const starts = source.getLineStarts()
  const start = starts[line]
  const text = start === undefined ? undefined : source.text.slice(start, starts[line + 1]).replace(/[\r\n]+$/, '')
  if (
    start === undefined ||
    text === undefined ||
    !Number.isInteger(character) ||
    character < 0 ||
    character > text.length
  ) {
    throw new Error('LSP position is outside the source file')
  }
  return start + character
}

function describePlace(node: Node): Reference {
  const source = node.getSourceFile()
  const { line, character } = source.getLineAndCharacterOfPosition(node.getStart(source))
  const starts = source.getLineStarts()
  return {
    file: realpathSync.native(source.fileName),
    line,
    character,
    text: source.text.slice(starts[line], starts[line + 1]).trim(),
  }
}

function hasInstalledPackages(folder: string): boolean {
  return (
    existsSync(join(folder, 'node_modules')) || (dirname(folder) !== folder && hasInstalledPackages(dirname(folder)))
  )
}
