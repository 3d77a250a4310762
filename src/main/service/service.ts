import type { Events } from '../ipc/index.ts'
import type { ConfigStore, Logger } from '../platform/index.ts'

/**
 * What every service is opened with, besides the other services that it needs. It reads settings, log, time and folders
 * nowhere else, so several can run in one process, each in a world of its own.
 */
export interface ServiceBase extends Events {
  /** The folder that holds everything the application keeps. */
  dataDir: string
  /** The engine's `.tarvo` folder in the person's home. It need not exist. */
  homeDir: string
  /** Whether the application has a window, or is a server without one. */
  host: 'desktop' | 'headless'
  config: ConfigStore
  log: Logger
  /** Milliseconds since the epoch. */
  now(): number
}
