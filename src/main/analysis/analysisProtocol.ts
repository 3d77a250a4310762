/** What the analysis understands. */
export const TYPESCRIPT_SOURCE_EXTENSIONS = ['.ts', '.tsx', '.mts', '.cts', '.js', '.jsx', '.mjs', '.cjs']

export interface AnalysisInput {
  /**
   * "errors" finds what is worth telling an agent unasked, and "prepare" only opens the project, for a file that need not
   * exist yet.
   */
  operation: 'diagnostics' | 'symbols' | 'references' | 'errors' | 'prepare'
  /** Absolute, or relative to the workspace. */
  path: string
  line?: number | undefined
  character?: number | undefined
  query?: string | undefined
}

/** Lines and characters count from 0. Without a file, it is about the project's settings. */
export interface Diagnostic {
  severity: 'error' | 'warning'
  code: number
  message: string
  file?: string
  line?: number
  character?: number
}

export interface SourceSymbol {
  name: string
  kind: string
  line: number
  character: number
  /** The name of what it is declared in. */
  container?: string
}

export interface Reference {
  file: string
  line: number
  character: number
  /** The whole line. */
  text: string
}

export type AnalysisResult = readonly Diagnostic[] | readonly SourceSymbol[] | readonly Reference[]

export interface AnalysisRequest {
  id: number
  input: AnalysisInput
  cwd: string
}

export type AnalysisResponse = { id: number } & ({ ok: true; result: AnalysisResult } | { ok: false; error: string })
