/** The name that a file most likely gets on a server: its own, without the ending. */
export function suggestModelName(path: string): string {
  return path
    .split(/[\\/]/)
    .at(-1)!
    .replace(/\.gguf$/i, '')
    .toLowerCase()
}

/** Whether a server takes both for one model: "Qwen3" is "qwen3:latest". */
export function isSameModel(a: string, b: string): boolean {
  return withTag(a) === withTag(b)
}

function withTag(name: string): string {
  const whole = name.trim().toLowerCase()
  return whole.lastIndexOf(':') > whole.lastIndexOf('/') ? whole : `${whole}:latest`
}

/** The repository of a hub that is meant, such as "ada/small-coder-GGUF", unless the name says which of its files. */
export function findRepository(name: string, host: string): string | undefined {
  const path = name.trim().replace(`${host}/`, '')
  return /^[^\s/:]+\/[^\s/:]+$/.test(path) ? path : undefined
}
