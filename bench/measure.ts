import { closeSync, fsyncSync, openSync, renameSync, writeFileSync } from 'node:fs'

/** How long the work takes, in milliseconds. */
export async function time(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** Of several runs, because some of them meet a busy moment of the machine. */
export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}

/** The least that a write needs to survive a crash. */
export function replaceFile(path: string, contents: string | Uint8Array): void {
  const temporary = `${path}.tmp`
  const fd = openSync(temporary, 'w')
  writeFileSync(fd, contents)
  fsyncSync(fd)
  closeSync(fd)
  renameSync(temporary, path)
}
