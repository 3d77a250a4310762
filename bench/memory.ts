import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

/** What this process still uses once its garbage is gone, in bytes. */
export async function readHeap(): Promise<number> {
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  for (let round = 0; round < 5; round++) {
    collectGarbage()
    // oxlint-disable-next-line no-await-in-loop -- what is released late counts, too
    await sleep(20)
  }
  return process.memoryUsage().heapUsed
}

/** The memory that processes take together, in MB. What they share counts once. Only Linux tells that. */
export function readMemory(processIds: readonly number[]): number {
  const kilobytes = processIds.map((processId) => {
    const text = readFileSync(`/proc/${processId}/smaps_rollup`, 'utf8')
    return Number(/^Pss:\s+(\d+)/m.exec(text)?.[1])
  })
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1000
}

/** The process and all that it has started, the nearest first. */
export function listProcessTree(processId: number): number[] {
  const threads = readdirSync(`/proc/${processId}/task`)
  const children = threads.flatMap((thread) =>
    readFileSync(`/proc/${processId}/task/${thread}/children`, 'utf8').split(' ').filter(Boolean).map(Number),
  )
  return [processId, ...children.flatMap(listProcessTree)]
}
