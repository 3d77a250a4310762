import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * A packaged copy of the application:
 *
 *     loomdesk             starts the version that `current` names
 *     current
 *     versions/0.1.0/      with its `release.json`, its own Node.js and all that it loads
 */
export interface Installation {
  /** Names the version that the launcher starts. */
  readonly currentFile: string
  /** Holds a folder for each version. */
  readonly versionsDir: string
  /** The program for all that starts the application from outside: its path stays the same through all updates. */
  readonly launcher: string
  /** The version that runs. */
  readonly release: Release
}

/** What a version says about itself, in `release.json`. */
export interface Release {
  version: string
  platform: string
  /** Who signs the next versions: an Ed25519 key in the form of a PEM file. */
  publicKey: string
}

const isWindows = process.platform === 'win32'
export const LAUNCHER = isWindows ? 'loomdesk.cmd' : 'loomdesk'
export const RELEASE_FILE = 'release.json'
/** What starts a version, in its folder. */
export const NODE = isWindows ? 'node.exe' : 'node'
export const ENTRY = 'start.mjs'

/** Answers nothing for an application that runs from its sources. */
export function findInstallation(versionFolder: string): Installation | undefined {
  const release = readRelease(versionFolder)
  if (!release) return undefined
  const versionsDir = dirname(versionFolder)
  const root = dirname(versionsDir)
  return { currentFile: join(root, 'current'), versionsDir, launcher: join(root, LAUNCHER), release }
}

export function readRelease(versionFolder: string): Release | undefined {
  try {
    return JSON.parse(readFileSync(join(versionFolder, RELEASE_FILE), 'utf8')) as Release
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

type ReleasePlatform = 'mac-arm64' | 'win-x64' | 'linux-x64' | 'linux-arm64' | 'unknown'

/** The name of the packaged copies for a kind of machine. There are none for "unknown". */
export function getReleasePlatform(platform: string = process.platform, arch: string = process.arch): ReleasePlatform {
  if (platform === 'darwin') return 'mac-arm64'
  if (platform === 'win32' && arch === 'x64') return 'win-x64'
  if (platform === 'linux' && (arch === 'x64' || arch === 'arm64')) return `linux-${arch}`
  return 'unknown'
}
