import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'

const DOS_HEADER_SIZE = 64
const MACHINES: Record<string, number> = { x64: 0x8664, arm64: 0xaa64 }

/** Whether a file is a Windows program for this processor. */
export function hasWindowsPeArchitecture(path: string, arch: string): boolean {
  const image = readFileSync(path)
  if (image.length < DOS_HEADER_SIZE || image.toString('latin1', 0, 2) !== 'MZ') return false
  const header = image.readUInt32LE(60)
  if (header + 6 > image.length || image.toString('latin1', header, header + 4) !== 'PE\0\0') return false
  return image.readUInt16LE(header + 4) === MACHINES[arch]
}

/** The path of a Windows service as its registration has it, made one that can be opened. */
export function resolveWindowsServicePath(value: string): string {
  const path = value.trim().replace(/^"/, '').replace(/"$/, '')
  const prefix = /^(?:\\SystemRoot|%SystemRoot%)\\/i.exec(path)?.[0]
  return prefix === undefined ? path : win32.join(process.env.SystemRoot ?? '', path.slice(prefix.length))
}
