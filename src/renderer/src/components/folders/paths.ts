/** Whether two paths name the same folder. Only a separator at their ends makes no difference. */
export function samePath(a: string, b: string): boolean {
  return withoutEnd(a) === withoutEnd(b)
}

/** The last part of a path, as people call the folder. */
export function folderNameOf(path: string): string {
  return withoutEnd(path).split(/[\\/]/).at(-1) || path
}

function withoutEnd(path: string): string {
  return path.replace(/(?<=.)[\\/]+$/, '')
}
