/*
 * Gathers what the application needs to run and has it packed as a signed release. The key is
 * checked before the build, so a forgotten option costs no time, and the build comes before the
 * copying, which reads its result from dist. writeRelease makes the version's folder, calls back
 * to have it filled, then signs and stores the archive. The packages to copy are found by
 * following the dependencies in each manifest.
 */
import { copyFileSync, cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { ENTRY, NODE } from '../packages/desktop-shell/src/installation.ts'
import { buildWhenStale } from './build.ts'
import { packagesWithPrograms } from './bundles.ts'
import { projectRoot } from './process.ts'
import { writeRelease } from './release.ts'

// Packs the application for machines of this kind. It then runs without Node.js and npm, and updates itself.
const { values } = parseArgs({
  options: { key: { type: 'string' }, out: { type: 'string', default: join(projectRoot, '.cache', 'release') } },
})
if (!values.key) {
  console.error(`Releases are signed, so that installed copies take updates from nobody else:

  npm run package -- --key <file>

The file holds an Ed25519 key, which belongs in no repository. "openssl genpkey -algorithm ed25519" makes one.`)
  process.exit(1)
}

/**
 * The main module is imported dynamically because a static import would be loaded before the
 * compile cache is switched on, and so would miss it.
 */
const entry = `import { enableCompileCache } from 'node:module'
import { join } from 'node:path'

enableCompileCache(join(import.meta.dirname, '.cache'))
await import('./dist/main/main.js')
`

buildWhenStale()
const { version } = readManifest(projectRoot)
const archive = writeRelease({
  version: version!,
  privateKey: readFileSync(values.key, 'utf8'),
  outFolder: resolve(values.out),
  // Has to finish its work synchronously: writeRelease packs the folder as soon as this returns.
  fill(folder) {
    cpSync(join(projectRoot, 'dist'), join(folder, 'dist'), {
      recursive: true,
      // Source maps serve those who have the sources.
      filter: (path) => !path.endsWith('.map'),
    })
    cpSync(join(projectRoot, 'logo'), join(folder, 'logo'), { recursive: true })
    // The Node.js that runs this script is the one that ships, which ties the archive to this kind
    // of machine.
    copyFileSync(process.execPath, join(folder, NODE))
    for (const path of findPackages([...packagesWithPrograms, '@vscode/ripgrep'])) {
      // Keeping the path relative to the project preserves the nesting:
      // node_modules/a/node_modules/b stays below a, so a still finds its own version of b.
      cpSync(path, join(folder, relative(projectRoot, path)), { recursive: true })
    }
    writeFileSync(join(folder, ENTRY), entry)
  },
})
console.log(`${archive}
An installed copy finds it once its setting "updates.feedUrl" names an address that serves this folder.`)

/** The folders of installed packages and of all that they need, each found as Node.js finds it. */
function findPackages(names: readonly string[]): Set<string> {
  const found = new Set<string>()
  const add = (name: string, from: string, isOptional: boolean) => {
    let folder = from
    // Looks beside the asking package first and then one folder further up each time, so a nested
    // copy wins over a shared one.
    while (!existsSync(join(folder, 'node_modules', name, 'package.json'))) {
      if (folder === projectRoot || folder === dirname(folder)) {
        if (isOptional) return
        throw new Error(`The package ${name} is not installed.`)
      }
      folder = dirname(folder)
    }
    const path = join(folder, 'node_modules', name)
    // Several packages may need the same one, or each other. Noting the path before following its
    // dependencies visits it once and ends such circles.
    if (found.has(path)) return
    found.add(path)
    const { dependencies = {}, optionalDependencies = {} } = readManifest(path)
    // A name that stands in both lists is followed once and counts as optional.
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) {
      // Optional packages may be missing, such as those for other kinds of machines.
      add(needed, path, needed in optionalDependencies)
    }
  }
  for (const name of names) add(name, projectRoot, false)
  return found
}

interface Manifest {
  version?: string
  dependencies?: Record<string, string>
  optionalDependencies?: Record<string, string>
}

function readManifest(folder: string): Manifest {
  return JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as Manifest
}
