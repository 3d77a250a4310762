import { existsSync } from 'node:fs'
import type { ScopeProvider } from '../access/index.ts'
import {
  createApplyPatchExecutor,
  createEditorExecutor,
  createFileReadExecutor,
  type ApplyPatchExecutor,
  type EditorExecutor,
  type EditorOptions,
  type FileReadExecutor,
  type FileReadOptions,
  type FileWriteOptions,
} from '../files/index.ts'
import {
  createGlobExecutor,
  createSearchExecutor,
  type GlobExecutor,
  type GlobOptions,
  type SearchExecutor,
  type SearchOptions,
} from '../search/index.ts'
import {
  createShellExecutor,
  resolvePowerShellRuntime,
  type OutputStore,
  type ShellExecutor,
  type ShellExecutorOptions,
} from '../shell/index.ts'
import { createWebFetchExecutor, type WebFetchExecutor, type WebFetchOptions } from '../web/index.ts'
import { forgetFileIndexes } from '../workspace-index/index.ts'

/** What one session's executors are set up with. */
export interface ExecutorOptions {
  /** For every executor whose own options name no scope. */
  scope?: ScopeProvider
  /** Keeps what is too long for a model, unless an executor has a store of its own. */
  artifactStore?: OutputStore
  fileRead?: FileReadOptions
  search?: SearchOptions
  glob?: GlobOptions
  bash?: ShellExecutorOptions
  applyPatch?: FileWriteOptions
  editor?: EditorOptions
  webFetch?: WebFetchOptions
}

export interface DefaultExecutors {
  readFile: FileReadExecutor
  search: SearchExecutor
  glob: GlobExecutor
  /** Absent on a Windows machine without a PowerShell that is known to work. */
  bash?: ShellExecutor
  webFetch: WebFetchExecutor
  applyPatch: ApplyPatchExecutor
  editor: EditorExecutor
}

/** Lets a caller stand in for another machine. */
export interface ExecutorHost {
  platform?: NodeJS.Platform
  resolvePowerShellRuntime?: () => string | undefined
}

/** Builds what the agents' file, search and command tools do their work with. */
export function createDefaultExecutors(options: ExecutorOptions = {}, host?: ExecutorHost): DefaultExecutors {
  const { fileRead, search, glob, bash, applyPatch, editor } = distributeScope(options)
  const shellOptions = findShellOptions(bash, host)
  return {
    readFile: inExistingFolder(createFileReadExecutor(fileRead)),
    search: inExistingFolder(createSearchExecutor(search)),
    glob: inExistingFolder(createGlobExecutor(glob)),
    ...(shellOptions && { bash: inExistingFolder(withNewFilesFound(createShellExecutor(shellOptions))) }),
    webFetch: createWebFetchExecutor(options.webFetch),
    applyPatch: inExistingFolder(withNewFilesFound(createApplyPatchExecutor(applyPatch))),
    editor: inExistingFolder(withNewFilesFound(createEditorExecutor(editor))),
  }
}

/** In a project folder that was moved or deleted, a search would find nothing, and an edit would make the folder anew. */
function inExistingFolder<Work, Rest extends unknown[], Output>(
  execute: (work: Work, cwd: string, ...rest: Rest) => Promise<Output>,
): (work: Work, cwd: string, ...rest: Rest) => Promise<Output> {
  return async (work, cwd, ...rest) => {
    if (!existsSync(cwd)) throw new Error(`The working folder does not exist: ${cwd}`)
    return execute(work, cwd, ...rest)
  }
}

/** An agent looks for the file that it has just made, and would make it again if it were not found. */
function withNewFilesFound<Input extends unknown[]>(
  execute: (...input: Input) => Promise<string>,
): (...input: Input) => Promise<string> {
  return (...input) => execute(...input).finally(forgetFileIndexes)
}

/** Gives the session's scope and store to the executors that have none of their own. */
function distributeScope(options: ExecutorOptions): ExecutorOptions {
  const { fileRead, search, glob, bash, applyPatch, editor } = options
  const scopeFor = (own?: { scope?: ScopeProvider }) => own?.scope ?? options.scope
  const storeFor = (own?: { artifactStore?: OutputStore }) => own?.artifactStore ?? options.artifactStore
  return {
    fileRead: { ...fileRead, scope: scopeFor(fileRead) },
    search: { ...search, scope: scopeFor(search), artifactStore: storeFor(search) },
    glob: { ...glob, scope: scopeFor(glob) },
    bash: { ...bash, scope: scopeFor(bash), artifactStore: storeFor(bash) },
    applyPatch: { ...applyPatch, scope: scopeFor(applyPatch) },
    editor: { ...editor, scope: scopeFor(editor) },
  }
}

function findShellOptions(
  options: ShellExecutorOptions = {},
  {
    platform = process.platform,
    resolvePowerShellRuntime: findPowerShell = resolvePowerShellRuntime,
  }: ExecutorHost = {},
): ShellExecutorOptions | undefined {
  if (platform !== 'win32' || options.shell !== undefined) return options
  const shell = findPowerShell()
  return shell === undefined ? undefined : { ...options, shell }
}
