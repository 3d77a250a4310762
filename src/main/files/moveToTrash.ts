/** Moves files and folders to the trash of the system, where people can bring them back. */
export async function moveToTrash(paths: readonly string[]): Promise<void> {
  const { default: trash } = await import('trash')
  // In batches, as `trash` compares each path with every other one.
  for (let at = 0; at < paths.length; at += 100) await trash(paths.slice(at, at + 100), { glob: false })
}
