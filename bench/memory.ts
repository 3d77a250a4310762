import { readdirSync, readFileSync } from 'node:fs'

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
