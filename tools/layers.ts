import { posix, relative, sep } from 'node:path'
import { projectRoot } from './process.ts'

/** Which layers a layer may import. A layer is a folder; a package is named as it is imported. */
const layers: Record<string, readonly string[]> = {
  'packages/shared': [],
  'packages/llms': ['packages/shared'],
  'packages/agents': ['packages/shared', 'packages/llms'],
  'packages/engine-core': ['packages/shared', 'packages/llms', 'packages/agents'],
  // What other programs do with the engine.
  examples: ['packages/engine-core'],
  'packages/access': ['packages/ipc'],
  'packages/ipc': ['packages/access'],
  'packages/desktop-shell': [],
  'packages/account-service': ['packages/access', 'packages/ipc', 'packages/shared'],
  'src/shared': ['packages/ipc/page', 'packages/ipc/constants', 'packages/access'],
  'src/preload': ['packages/ipc'],
  'src/renderer': [
    'packages/ipc/page',
    'packages/ipc/constants',
    'packages/access',
    'packages/shared/browser',
    'src/shared',
  ],
  'src/main/platform': ['packages', 'src/main/dataDir'],
  'src/main': ['packages', 'src/shared', 'src/main'],
}

/** The folders of the page, or of the main process, and what each may use of the others. */
interface House {
  /** The folder that a file belongs to. The files that start everything belong to "start". */
  folder: RegExp
  /**
   * From the lowest. A folder uses those below it and its neighbours, these in one direction only. One that is not named here
   * is a subject.
   */
  floors: readonly (readonly string[])[]
  /** Whether types may come from anywhere. */
  sharesTypes: boolean
}

const houses: readonly House[] = [
  {
    folder: /^src\/renderer\/src\/(?:components\/)?(?:([^/]+)\/)?/,
    floors: [
      ['i18n', 'ipc', 'store', 'ui'],
      ['account', 'attachments', 'contributions', 'folders', 'providers'],
      ['sessions'],
      ['subjects'],
      ['chat', 'composer', 'workspace'],
      ['gallery', 'start'],
    ],
    sharesTypes: true,
  },
  {
    folder: /^src\/main\/(?:([^/]+)\/)?/,
    floors: [
      ['dataDir', 'ipc', 'platform', 'secrets', 'service', 'watch'],
      ['approvals', 'attachments', 'confirmations', 'files', 'folders', 'permissions', 'providers', 'system'],
      ['profiles', 'sessions'],
      ['world'],
      ['subjects'],
      ['start'],
    ],
    sharesTypes: false,
  },
]

/** The layers from which each layer may import types, but nothing that runs. */
const typeLayers: Record<string, readonly string[]> = {
  'packages/access': ['packages/shared/browser'],
  'packages/ipc': ['packages/shared/browser'],
  'src/shared': ['packages/ipc', 'packages/shared/browser'],
  'src/renderer': ['packages/ipc'],
}

const packageFolders: Record<string, string> = {
  '@loomdesk/engine-shared': 'packages/shared',
  '@loomdesk/engine-llms': 'packages/llms',
  '@loomdesk/engine-agents': 'packages/agents',
  '@loomdesk/engine-core': 'packages/engine-core',
  '@loomdesk/access': 'packages/access',
  '@loomdesk/ipc': 'packages/ipc',
  '@loomdesk/desktop-shell': 'packages/desktop-shell',
  '@loomdesk/account-service': 'packages/account-service',
}

/** Answers why `file` may not import `specifier`, or nothing when it may. Paths are relative to the project's root. */
export function refuseImport(file: string, specifier: string, isOfTypes = false): string | undefined {
  const from = Object.keys(layers)
    .filter((layer) => isInside(file, layer))
    .toSorted((a, b) => b.length - a.length)[0]
  const target = resolveImport(file, specifier)
  // Files at the project's root, such as package.json, belong to no layer.
  if (!from || !target?.includes('/')) return undefined
  const own = from === 'src/main' ? areaOf(file) : from
  if (own && isInside(target, own)) return refuseFloor(file, target, isOfTypes)

  // Tests of every layer, and the gallery, run in the same pretend world.
  const isPretend = isTest(file) || isInside(file, 'src/renderer/src/gallery')
  if (isInside(target, 'test/support') && isPretend) return undefined
  if (specifier.startsWith('.') && target.startsWith('packages/')) {
    return `Import ${target} by the name of its package.`
  }
  const allowed = [...(layers[from] ?? []), ...(isOfTypes ? (typeLayers[from] ?? []) : [])]
  if (!allowed.some((layer) => isInside(target, layer))) return `${from} may not import ${target}.`
  if (!isInside(target, 'src/main')) return undefined

  const area = areaOf(target)
  if (!area) return own ? `${own} may not import the start file ${target}.` : undefined
  return target === `${area}/index.ts` ? refuseFloor(file, target, isOfTypes) : `Import ${area} through its index.ts.`
}

function refuseFloor(file: string, target: string, isOfTypes: boolean): string | undefined {
  const [from, to] = [findRoom(file), findRoom(target)]
  if (!from || !to || to.floor <= from.floor) return undefined
  if (isOfTypes && from.house.sharesTypes) return undefined
  return `${from.folder} lies below ${to.folder}${from.house.sharesTypes ? ', and may import only its types' : ''}.`
}

/** The folder that a file belongs to, and the floor on which that lies. */
export function findRoom(file: string): { house: House; folder: string; floor: number } | undefined {
  for (const house of houses) {
    const match = house.folder.exec(file)
    if (!match) continue
    const folder = match[1] ?? 'start'
    const own = house.floors.findIndex((folders) => folders.includes(folder))
    return {
      house,
      folder,
      floor: own === -1 ? house.floors.findIndex((folders) => folders.includes('subjects')) : own,
    }
  }
  return undefined
}

function resolveImport(file: string, specifier: string): string | undefined {
  if (specifier.startsWith('.')) return posix.join(posix.dirname(file), specifier)
  const name = specifier.split('/', 2).join('/')
  const folder = packageFolders[name]
  return folder && folder + specifier.slice(name.length)
}

/** The folder directly under src/main. The start files beside them belong to no area. */
function areaOf(file: string): string | undefined {
  return /^src\/main\/[^/]+(?=\/)/.exec(file)?.[0]
}

function isTest(file: string): boolean {
  return /\.(test|fixture|gallery)\.tsx?$/.test(file)
}

function isInside(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`)
}

interface ImportNode {
  source?: { value?: unknown } | null
  importKind?: 'type' | 'value'
  exportKind?: 'type' | 'value'
}

interface RuleContext {
  filename: string
  report(finding: { node: unknown; message: string }): void
}

export default {
  meta: { name: 'project' },
  rules: {
    layers: {
      create(context: RuleContext) {
        const file = relative(projectRoot, context.filename).split(sep).join('/')
        const visit = (node: ImportNode) => {
          const specifier = node.source?.value
          const isOfTypes = node.importKind === 'type' || node.exportKind === 'type'
          const refusal = typeof specifier === 'string' && refuseImport(file, specifier, isOfTypes)
          if (refusal) context.report({ node, message: refusal })
        }
        return {
          ImportDeclaration: visit,
          ImportExpression: visit,
          ExportNamedDeclaration: visit,
          ExportAllDeclaration: visit,
        }
      },
    },
  },
}
