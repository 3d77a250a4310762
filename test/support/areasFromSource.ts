import { readdirSync } from 'node:fs'

const folder = new URL('../../packages/ipc/src/areas/', import.meta.url)

/** The contracts of all areas, for programs that Node.js runs without a bundler. */
export const areas: Readonly<Record<string, object>>[] = await Promise.all(
  readdirSync(folder).map((file) => import(new URL(file, folder).href)),
)
