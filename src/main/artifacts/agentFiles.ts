import { readFile } from 'node:fs/promises'
import { findFileTargets, type PathScope } from '@loomdesk/engine-core/access'
import { resolveReadableFile } from '@loomdesk/engine-core/files'
import type { AgentToolContext, ToolTarget } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'
import type { NewAsset } from './designStore.ts'
import { ArtifactAssetName } from './manifests.ts'
import { PACKAGE_LIMITS } from './packages.ts'

export const AgentAssetInput = z.strictObject({
  name: ArtifactAssetName.describe(
    'Plain file name inside the artifact, e.g. "logo.png". Reference it as assets/<name>.',
  ),
  path: z
    .string()
    .min(1)
    .optional()
    .describe('Read the asset from this file (absolute, or relative to the working directory).'),
  dataUri: z.string().min(1).optional().describe('Or the asset itself as a data: URI.'),
  svg: z.string().min(1).optional().describe('Or SVG markup (name must end in .svg).'),
})
type AgentAsset = z.output<typeof AgentAssetInput>

interface Needs {
  /** Finds where the agent works, which may be a copy of its session's folder. */
  findFolder(sessionId: string): string
  buildSessionScope(sessionId: string): PathScope
}

/** The files of the computer, as far as the rules of a session open them to its agents. */
export class AgentFiles {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Finds the targets for the declaration of a call that reads files. */
  findTargets(sessionId: string, paths: readonly string[]): readonly ToolTarget[] | 'unknown' {
    return paths.length === 0 ? [] : findFileTargets(paths, 'read', this.#needs.findFolder(sessionId))
  }

  /** Finds where the agent works. */
  findFolder(sessionId: string): string {
    return this.#needs.findFolder(sessionId)
  }

  async resolve(path: string, maxBytes: number, { sessionId, approvalGranted }: AgentToolContext) {
    const scope = this.#needs.buildSessionScope(sessionId)
    return resolveReadableFile(this.#needs.findFolder(sessionId), path, { scope, approvalGranted, maxBytes })
  }

  /** Fails with the first one that cannot be had. */
  async readAssets(assets: readonly AgentAsset[], context: AgentToolContext): Promise<NewAsset[]> {
    const read: NewAsset[] = []
    for (const asset of assets) {
      const { name } = asset
      const bytes = await this.#readAsset(asset, context)
      const { maxEntryBytes } = PACKAGE_LIMITS
      if (bytes.length > maxEntryBytes) {
        throw new Error(`Asset "${name}" is ${bytes.length} bytes, max ${maxEntryBytes}.`)
      }
      read.push({ name, bytes })
    }
    return read
  }

  async #readAsset({ name, path, dataUri, svg }: AgentAsset, context: AgentToolContext): Promise<Uint8Array> {
    const mime = documentMimeFor(name)
    if (!isEmbeddable(mime)) throw new Error(`Asset "${name}": only images and fonts can be embedded.`)
    if ([path, dataUri, svg].filter((source) => source !== undefined).length !== 1) {
      throw new Error(`Asset "${name}" needs exactly one of path, dataUri or svg.`)
    }
    if (path !== undefined) {
      const { realPath } = await this.resolve(path, PACKAGE_LIMITS.maxEntryBytes, context)
      return readFile(realPath, { signal: context.signal })
    }
    if (dataUri !== undefined) return decodeDataUri(name, dataUri)
    if (mime !== 'image/svg+xml') throw new Error(`Asset "${name}": svg markup needs a .svg name.`)
    // As a file, unlike inside a page, it is no picture without this.
    return Buffer.from(svg!.replace(/<svg(?![^<>]*\sxmlns\s*=)/, '$& xmlns="http://www.w3.org/2000/svg"'))
  }
}

/** The paths among the assets of an input that nobody has checked yet. */
export function listAssetPaths(assets: unknown): string[] {
  const { data = [] } = z.array(z.object({ path: z.string().min(1).nullish() })).safeParse(assets)
  return data.flatMap(({ path }) => path ?? [])
}

function isEmbeddable(mime: string): boolean {
  return mime.startsWith('image/') || mime.startsWith('font/')
}

function decodeDataUri(name: string, uri: string): Uint8Array {
  const [, mime, parameters = '', data = ''] = /^data:([^;,]+)((?:;[^;,]*)*),([^]*)$/.exec(uri) ?? []
  if (mime === undefined) throw new Error(`Asset "${name}": dataUri is not a data: URI.`)
  if (!isEmbeddable(mime.toLowerCase())) {
    throw new Error(`Asset "${name}": data URI type ${mime.toLowerCase()} is not an image or font.`)
  }
  const isBase64 = parameters.split(';').includes('base64')
  return Buffer.from(isBase64 ? data : decodeURIComponent(data), isBase64 ? 'base64' : 'utf8')
}
