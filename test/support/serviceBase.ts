import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { EventEnvelope } from '@loomdesk/ipc'
import { openBase, type ServiceBase } from '../../src/main/service/index.ts'
import { useFolder } from './folder.ts'
import { OFFLINE } from './offline.ts'

export interface TestBase extends ServiceBase {
  /** Holds the data directory, and is there for whatever else a test puts on the disk. */
  root: string
  /** What the services have told the interfaces. */
  events: EventEnvelope[]
  /** What the services have written into the log from warnings on. */
  logged: { level: 'warn' | 'error'; message: string; context: object }[]
}

/** What services are opened with, in an empty world of its own that is gone when the test ends. */
export function openTestBase({ settings = {}, now }: { settings?: object; now?: () => number } = {}): TestBase {
  const root = useFolder()
  const [dataDir, homeDir] = [join(root, 'data'), join(root, 'home', '.tarvo')]
  for (const folder of [dataDir, homeDir]) mkdirSync(folder, { recursive: true })
  writeFileSync(join(dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, ...settings }))

  const logged: TestBase['logged'] = []
  const log = {
    debug() {},
    info() {},
    warn: (context: object, message: string) => void logged.push({ level: 'warn', message, context }),
    error: (context: object, message: string) => void logged.push({ level: 'error', message, context }),
    isLevelEnabled: () => true,
  }
  const base = openBase({ dataDir, homeDir, host: 'desktop', log, now })
  const events: EventEnvelope[] = []
  base.onEvent((event) => void events.push(event))
  return { ...base, root, events, logged }
}
