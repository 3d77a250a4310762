/** Reads how a conversation names a file, such as "/home/ana/shop/src/cart.ts:12", as its path in the session's folder. */
export function readFileMention(text: string, folder: string): { path: string; line?: number } {
  const [, written = text, line] = /^(.+?)(?::(\d+))?$/.exec(text) ?? []
  const path = withSlashes(written)
  const root = `${withSlashes(folder).replace(/\/+$/, '')}/`
  return {
    path: path.startsWith(root) ? path.slice(root.length) : path.replace(/^(\.\/+)+/, ''),
    ...(line && { line: Number(line) }),
  }
}

/** A backslash is a separator only where a drive has a letter. */
const withSlashes = (path: string) => (/^[a-z]:\\|^\.{0,2}\\/i.test(path) ? path.replaceAll('\\', '/') : path)
