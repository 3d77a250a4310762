export interface ComparedStep {
  mark: '' | '+' | '−'
  text: string
}

/** The steps of two versions in one list, with marks for what the newer one has added and left out. */
export function compareSteps(before: readonly string[], after: readonly string[]): ComparedStep[] {
  const shared = measureShared(before, after)
  const lines: ComparedStep[] = []
  let [old, next] = [0, 0]
  while (old < before.length || next < after.length) {
    if (old < before.length && before[old] === after[next]) {
      lines.push({ mark: '', text: before[old++]! })
      next++
    } else if (next === after.length || (shared[old + 1]?.[next] ?? -1) >= shared[old]![next + 1]!) {
      lines.push({ mark: '−', text: before[old++]! })
    } else {
      lines.push({ mark: '+', text: after[next++]! })
    }
  }
  return lines
}

/** How many steps the versions have in common, in the same order, from each pair of places on. */
function measureShared(before: readonly string[], after: readonly string[]): number[][] {
  const shared = Array.from({ length: before.length + 1 }, () => Array.from({ length: after.length + 1 }, () => 0))
  for (let old = before.length - 1; old >= 0; old--) {
    for (let next = after.length - 1; next >= 0; next--) {
      const [row, below] = [shared[old]!, shared[old + 1]!]
      row[next] = before[old] === after[next] ? below[next + 1]! + 1 : Math.max(below[next]!, row[next + 1]!)
    }
  }
  return shared
}
