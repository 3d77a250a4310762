import { resolve } from 'node:path'
import { isRecord, type ToolTarget } from '@loomdesk/engine-shared'
import { fileMarkers } from '../files/patch/patchMarkers.ts'
import { resolveReachable } from './linkFollower.ts'
import type { AccessKind } from './pathScope.ts'

/** The fields under which a tool's input may name files. Only the first one present is looked at. */
export const pathFields = ['path', 'file_path', 'filePath', 'paths', 'file_paths', 'files', 'notebook_path'] as const

/** The files that the input of a file tool names. */
export function findFileTargets(input: unknown, kind: AccessKind, cwd: string): ToolTarget[] | 'unknown' {
  return resolveTargets(extractPaths(input), kind, cwd)
}

/** The files that a patch changes, in any form in which models send it. */
export function findPatchTargets(input: unknown, cwd: string): ToolTarget[] | 'unknown' {
  return resolveTargets(extractPatchPaths(extractPatchBody(input)), 'write', cwd)
}

/** For tools that go through the working directory and hide what the scope does not let them read, and for commands. */
export function findFolderTarget(cwd: string): ToolTarget[] {
  return [toTarget(cwd, 'read', cwd)]
}

function resolveTargets(paths: readonly string[], kind: AccessKind, cwd: string): ToolTarget[] | 'unknown' {
  return paths.length === 0 ? 'unknown' : paths.map((path) => toTarget(path, kind, cwd))
}

/** A path that nobody can reach stands for itself. The tool says what is wrong with it. */
function toTarget(path: string, kind: AccessKind, cwd: string): ToolTarget {
  return { path, realPath: resolveReachable(resolve(cwd, path)), kind }
}

function extractPaths(input: unknown): string[] {
  if (typeof input === 'string') return input.trim() === '' ? [] : [input]
  if (Array.isArray(input)) return input.flatMap(extractPaths)
  if (!isRecord(input)) return []
  const field = pathFields.find((name) => name in input)
  return field ? extractPaths(input[field]) : []
}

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
