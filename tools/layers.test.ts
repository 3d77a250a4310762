/*
 * Checks the import rules in two ways. Tables of a file and a specifier go through `refuseImport`,
 * which works on the paths alone, so these cases do not depend on what the named files contain.
 * The last test reads the real sources instead, and uses `findRoom` to build a graph of the
 * folders that need each other on one floor, because a rule that sees one import at a time cannot
 * notice a circle.
 */
import { globSync, readFileSync } from 'node:fs'
import { join, posix } from 'node:path'
import { expect, test } from 'vitest'
import { findRoom, refuseImport } from './layers.ts'
import { projectRoot } from './process.ts'

// The rows leave `refuseImport` at different points: `node:fs` resolves to no folder of the
// project, `package.json` lies in no layer, and a file below `test` has no layer of its own.
// `run.test.ts` may reach `test/support` only because of its ending.
test.each([
  ['packages/llms/src/gateway/gateway.ts', '@loomdesk/engine-shared/storage'],
  ['packages/llms/src/gateway/gateway.ts', '../catalog/models.ts'],
  ['packages/llms/src/gateway/gateway.ts', 'node:fs'],
  ['src/main/main.ts', './shutdown.ts'],
  ['src/main/main.ts', './platform/index.ts'],
  ['src/main/main.ts', '../../package.json'],
  ['src/main/sessions/runs/run.ts', '../store/sessionStore.ts'],
  ['src/main/sessions/runs/run.ts', '../../platform/index.ts'],
  ['src/main/sessions/runs/run.ts', '../../../shared/time.ts'],
  ['src/main/sessions/runs/run.test.ts', '../../../../test/support/modelServer/index.ts'],
  ['src/renderer/src/App.tsx', '@loomdesk/engine-shared/browser'],
  ['test/app/window.test.ts', '../../src/main/window/windowState.ts'],
])('%s may import %s', (file, specifier) => {
  expect(refuseImport(file, specifier)).toBeUndefined()
})

// Each reason is a part of the full message. The row for `platform/logger.ts` shows that the
// longest matching layer counts: `src/main/platform` has a shorter list than `src/main`.
test.each([
  ['packages/shared/src/index.ts', '@loomdesk/engine-llms', 'packages/shared may not import packages/llms.'],
  ['packages/llms/src/index.ts', '../../shared/src/json/index.ts', 'by the name of its package'],
  ['packages/desktop-shell/src/index.ts', '@loomdesk/engine-shared', 'may not import'],
  ['src/main/main.ts', './platform/logger.ts', 'Import src/main/platform through its index.ts.'],
  ['src/main/window/mainWindow.ts', '../platform/logger.ts', 'Import src/main/platform through its index.ts.'],
  ['src/main/window/mainWindow.ts', '../sessions/store/index.ts', 'Import src/main/sessions through its index.ts.'],
  ['src/main/window/mainWindow.ts', '../shutdown.ts', 'may not import the start file'],
  ['src/main/window/mainWindow.ts', '../../../test/support/application.ts', 'may not import'],
  ['src/main/platform/logger.ts', '../window/index.ts', 'src/main/platform may not import'],
  ['src/renderer/src/App.tsx', '../../main/platform/index.ts', 'src/renderer may not import'],
  ['src/renderer/src/App.tsx', '@loomdesk/engine-shared', 'src/renderer may not import'],
  ['src/shared/time.ts', '../renderer/src/App.tsx', 'src/shared may not import'],
  ['examples/engine.ts', '@loomdesk/engine-shared', 'examples may not import packages/shared.'],
])('%s may not import %s', (file, specifier, reason) => {
  expect(refuseImport(file, specifier)).toContain(reason)
  // Asking again for types makes sure that none of these refusals can be avoided with `import
  // type`.
  expect(refuseImport(file, specifier, true)).toContain(reason)
})

test('the page runs the constants of the contracts, and of the schemas it knows only the types', () => {
  const file = 'src/renderer/src/App.tsx'
  expect(refuseImport(file, '@loomdesk/ipc/constants/auth')).toBeUndefined()
  expect(refuseImport(file, '@loomdesk/ipc/areas/auth', true)).toBeUndefined()
  expect(refuseImport(file, '@loomdesk/ipc/areas/auth')).toContain('src/renderer may not import')
})

// Even types come only from the `browser` entry: the bare package name resolves to
// `packages/shared`, which is not inside `packages/shared/browser`.
test('the contracts take types from the engine, and nothing that the page would have to load', () => {
  const file = 'packages/ipc/src/areas/session.ts'
  expect(refuseImport(file, '@loomdesk/engine-shared/browser', true)).toBeUndefined()
  expect(refuseImport(file, '@loomdesk/engine-shared/browser')).toContain('packages/ipc may not import')
  expect(refuseImport(file, '@loomdesk/engine-shared', true)).toContain('packages/ipc may not import')
})

const page = 'src/renderer/src/components'

// `files` and `changes` are named on no floor, so both count as subjects and are neighbours.
// `sessions` lies one floor below them, and `chat` shares a floor with `workspace`.
test.each([
  [`${page}/files/FileTree.tsx`, '../sessions/index.ts'],
  [`${page}/files/FileTree.tsx`, '../changes/index.ts'],
  ['src/renderer/src/workspace/Workspace.tsx', '../components/chat/index.ts'],
])('on the page, %s may import %s', (file, specifier) => {
  expect(refuseImport(file, specifier)).toBeUndefined()
})

test.each([
  [`${page}/files/FileTree.tsx`, '../chat/Transcript.tsx', 'files lies below chat'],
  [`${page}/ui/Button.tsx`, '../sessions/index.ts', 'ui lies below sessions'],
  ['src/renderer/src/store/config.ts', '../components/folders/index.ts', 'store lies below folders'],
  ['src/renderer/src/workspace/Workspace.tsx', '../App.tsx', 'workspace lies below start'],
])('on the page, %s may import only types of %s', (file, specifier, reason) => {
  expect(refuseImport(file, specifier)).toContain(reason)
  expect(refuseImport(file, specifier, true)).toBeUndefined()
})

// The answer is compared whole, since here the message must end without the offer to import types.
// `plans` and `git` are both subjects, so neither lies below the other.
test.each([
  ['sessions/sessionManager.ts', 'providers', undefined],
  ['plans/openPlans.ts', 'git', undefined],
  ['providers/openProviders.ts', 'sessions', 'providers lies below sessions.'],
  ['ipc/dispatch.ts', 'permissions', 'ipc lies below permissions.'],
])('in the main process, where not even types come down, %s imports %s', (file, folder, refusal) => {
  expect(refuseImport(`src/main/${file}`, `../${folder}/index.ts`, true)).toBe(refusal)
})

test.each([
  ['page', 'src/renderer/src/**/*.{ts,tsx}'],
  ['main process', 'src/main/**/*.ts'],
])('folders on one floor of the %s do not need each other in a circle', (_, files) => {
  // For each folder, the neighbours on its own floor that it imports.
  const needs = new Map<string, Set<string>>()
  for (const file of globSync(files, { cwd: projectRoot, exclude: ['**/*.{test,fixture}.ts'] })) {
    const from = findRoom(file)!
    for (const [, type, stated, lazy] of readFileSync(join(projectRoot, file), 'utf8').matchAll(imports)) {
      // The path is joined but not looked up on disk, which is enough because only its folder
      // matters.
      const to = findRoom(posix.join(posix.dirname(file), (stated ?? lazy)!))
      // Imports between floors are left out: a circle through them would need one that goes up,
      // and `refuseImport` refuses that.
      if (to?.house !== from.house || to.folder === from.folder || to.floor !== from.floor) continue
      // On the page a type import does not count, as types may come from anywhere there. In the
      // main process it counts like any other.
      if (!type || !from.house.sharesTypes) needs.set(from.folder, (needs.get(from.folder) ?? new Set()).add(to.folder))
    }
  }
  // Collects every folder that can be reached from this one. The starting folder is not put in at
  // first, so it turns up only if a path leads back: with `a` needing `b` and `b` needing `a`, the
  // result for `a` holds both. Checking `found` before going on is what ends the recursion in such
  // a circle.
  const reach = (folder: string, found = new Set<string>()): Set<string> => {
    for (const next of needs.get(folder) ?? []) if (!found.has(next)) reach(next, found.add(next))
    return found
  }
  expect([...needs.keys()].filter((folder) => reach(folder).has(folder))).toEqual([])
  // Without this, a pattern that no longer matches the imports would leave the graph empty and let
  // the test pass.
  expect(needs.size).toBeGreaterThan(10)
})

/**
 * Captures the word `type`, the path of a static import or export, and the path of a lazy
 * `import()`. Only relative paths match. The part before `from` may run over several lines, as it
 * excludes nothing but quotes.
 */
const imports = /^(?:import|export) (type )?(?:[^'"]*? from )?'(\.[^']+)'|\bimport\('(\.[^']+)'\)/gm
