import { endProcessTree, listProcessTree } from '@loomdesk/engine-core/shell'

interface Shell {
  pid: number
  /** Tells the shell that its terminal has closed. */
  hangUp(): void
  ended: Promise<unknown>
}

// A deletion waits for the end, and the application gives each part five seconds when it quits.
const patienceMs = 2_000

/** Ends a shell and all that it has started, also what does not care that the terminal closes. */
export async function endShell({ pid, hangUp, ended }: Shell): Promise<void> {
  // Shells give each command a group of its own. Once a shell has ended, not every system tells which were its own.
  const groups = new Set([pid, ...listProcessTree(pid).map(({ group }) => group)])
  hangUp()
  const { promise: late, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, patienceMs)
  await Promise.race([ended, late])
  clearTimeout(timer)
  const remaining = [...groups].filter((group) => listProcessTree(group).length > 0)
  await Promise.all(remaining.map((group) => endProcessTree(group, 1_000)))
  const survivor = remaining.flatMap((group) => listProcessTree(group))[0]
  if (survivor) throw new Error(`Process ${survivor.pid} of a terminal does not end.`)
}
