import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { MemoryPathError } from './memoryPaths.ts'
import { readMemoryText } from './readMemoryText.ts'

/** The file whose text every session knows. It has a line for each memory. */
export const MEMORY_ENTRYPOINT_NAME = 'MEMORY.md'

function resolveMemoryEntrypoint(memoryDir: string): string {
  return join(memoryDir, MEMORY_ENTRYPOINT_NAME)
}

/** Empty while there is none. */
export function readEntrypoint(memoryDir: string): Promise<string> {
  return readMemoryText(resolveMemoryEntrypoint(memoryDir))
}

export async function ensureMemoryDir(memoryDir: string): Promise<string> {
  try {
    await mkdir(memoryDir, { recursive: true })
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? ` (${String(error.code)})` : ''
    const message = `No se pudo crear el directorio de memoria "${memoryDir}"${code}. Revisa los permisos o desactiva la memoria.`
    throw new MemoryPathError(message, { cause: error })
  }
  return memoryDir
}
