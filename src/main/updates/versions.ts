/** Whether a release is newer. Only whole ones count: "1.2.3", without anything before or after. */
export function isNewerDesktopVersion(current: string, candidate: string): boolean {
  const [from, to] = [parseVersion(current), parseVersion(candidate)]
  if (!from || !to) return false
  const differing = from.findIndex((number, index) => number !== to[index])
  return differing !== -1 && to[differing]! > from[differing]!
}

function parseVersion(version: string): number[] | undefined {
  return /^\d+\.\d+\.\d+$/.test(version) ? version.split('.').map(Number) : undefined
}
