import { sep } from 'node:path'

/** A path as git, agents and the page write it, on Windows as well. */
export function toSlashes(path: string): string {
  return path.split(sep).join('/')
}
