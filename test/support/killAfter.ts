/*
 * Puts spies on the calls of `fs` that change files, counts those whose first path lies in the
 * folder, and makes them throw once the allowance is spent.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { vi } from 'vitest'

/** Runs the work, but lets only so many changes reach the folder, as when the process is killed after the last of them. */
export async function killAfter(steps: number, folder: string, work: () => Promise<unknown>): Promise<boolean> {
  let count = 0
  const step = (path: unknown) => {
    // With `steps` 2 the third change throws before it is carried out, and so does each later one.
    if (String(path).startsWith(folder) && ++count > steps) throw new Error('killed')
  }
  const { openSync } = fs
  const changes = ['renameSync', 'rmSync', 'unlinkSync', 'mkdirSync', 'rmdirSync', 'linkSync'] as const
  const spies = changes.map((name) => {
    const original = fs[name] as (...args: unknown[]) => unknown
    return vi.spyOn(fs, name).mockImplementation((...args: unknown[]) => (step(args[0]), original(...args)))
  })
  const openSpy = vi.spyOn(fs, 'openSync').mockImplementation((path, flags, mode) => {
    if (flags !== 'r') step(path)
    return openSync(path, flags, mode)
  })
  const { rm } = fs.promises
  const rmSpy = vi.spyOn(fs.promises, 'rm').mockImplementation(async (...args) => (step(args[0]), rm(...args)))
  const syncSpy = vi.spyOn(fs, 'fsyncSync').mockImplementation(() => {})
  // Named imports of `node:fs` see the spies, and later the originals, only after this call.
  syncBuiltinESMExports()
  try {
    await work().catch(() => {})
    // False means that the work needed no more than `steps` changes.
    return count > steps
  } finally {
    for (const spy of [...spies, openSpy, rmSpy, syncSpy]) spy.mockRestore()
    syncBuiltinESMExports()
  }
}
