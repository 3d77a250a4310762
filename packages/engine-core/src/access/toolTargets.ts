import { isRecord } from '@loomdesk/engine-shared'
import { fileMarkers } from '../files/patch/patchMarkers.ts'
import type { AccessKind } from './pathScope.ts'

export interface ToolTarget {
  /** As the input gives it. */
  path: string
  kind: AccessKind
}

export interface ToolTargets {
  targets: ToolTarget[]
  /** The call touches files, but its input names none that can be read out: nobody may approve it by its paths. */
  unknownTarget: boolean
}

const writeTools: ReadonlySet<string> = new Set(['editor', 'workspace_notebook'])
const readTools: ReadonlySet<string> = new Set(['read_files', 'workspace_lsp'])
/** They go through the working directory and hide what the scope does not let them read. */
const traversalTools: ReadonlySet<string> = new Set(['glob', 'search_codebase'])
const shellTools: ReadonlySet<string> = new Set(['run_commands', 'bash'])

/** The fields under which a tool's input may name files. Only the first one present is looked at. */
export const pathFields = ['path', 'file_path', 'filePath', 'paths', 'file_paths', 'files', 'notebook_path'] as const

const noTargets: ToolTargets = { targets: [], unknownTarget: false }
const unknownTargets: ToolTargets = { targets: [], unknownTarget: true }

/** Tells which paths a tool call would touch, before it runs. */
export function extractToolTargets(toolName: string, input: unknown, cwd?: string): ToolTargets {
  const name = toolName.trim().toLowerCase()
  if (name === 'apply_patch') return targetsOf(extractPatchPaths(extractPatchBody(input)), 'write')
  if (name === 'artifacts') return extractArtifactsTargets(input)
  if (name === 'artifact_designs') return extractArtifactDesignsTargets(input)
  if (writeTools.has(name)) return targetsOf(extractPaths(input), 'write')
  if (readTools.has(name)) return targetsOf(extractPaths(input), 'read')
  if (cwd && (traversalTools.has(name) || shellTools.has(name))) return targetsOf([cwd], 'read')
  return noTargets
}

/** The paths in the input of a file tool. */
function extractPaths(input: unknown): string[] {
  if (typeof input === 'string') return input.trim() === '' ? [] : [input]
  if (Array.isArray(input)) return input.flatMap(extractPaths)
  if (!isRecord(input)) return []
  const field = pathFields.find((name) => name in input)
  return field ? extractPaths(input[field]) : []
}

/** The text of a patch, in any form in which models send it. */
function extractPatchBody(input: unknown): string {
  if (typeof input === 'string') return input
  if (!isRecord(input)) return ''
  return [input.input, input.patch, input.content].find((text) => typeof text === 'string') ?? ''
}

function extractPatchPaths(patch: string): string[] {
  const lines = patch.split(/\r?\n/).map((line) => line.trim())
  return Object.values(fileMarkers).flatMap((marker) =>
    lines
      .filter((line) => line.startsWith(marker))
      .map((line) => line.slice(marker.length).trim())
      .filter((path) => path !== ''),
  )
}

function extractArtifactsTargets(input: unknown): ToolTargets {
  const { action, assets, artifactId, path } = isRecord(input) ? input : {}
  if (action === 'create') return extractArtifactAssetTargets(assets)
  if (action !== 'open') return noTargets
  // Names an artifact of the library, no file.
  if (path === undefined && typeof artifactId === 'string') return noTargets
  return targetsOf(typeof path === 'string' ? extractPaths(path) : [], 'read')
}

function extractArtifactDesignsTargets(input: unknown): ToolTargets {
  const { action, assets } = isRecord(input) ? input : {}
  return action === 'create' || action === 'update' ? extractArtifactAssetTargets(assets) : noTargets
}

/** The files that an artifact's pictures and fonts are read from. */
function extractArtifactAssetTargets(assets: unknown): ToolTargets {
  if (assets === undefined) return noTargets
  if (!Array.isArray(assets)) return unknownTargets
  const found = assets.map((asset): ToolTargets => {
    if (!isRecord(asset)) return unknownTargets
    if (!('path' in asset)) return noTargets
    return targetsOf(typeof asset.path === 'string' ? extractPaths(asset.path) : [], 'read')
  })
  return {
    targets: found.flatMap(({ targets }) => targets),
    unknownTarget: found.some(({ unknownTarget }) => unknownTarget),
  }
}

function targetsOf(paths: readonly string[], kind: AccessKind): ToolTargets {
  return paths.length === 0 ? unknownTargets : { targets: paths.map((path) => ({ path, kind })), unknownTarget: false }
}
