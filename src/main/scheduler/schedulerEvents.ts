import { join, resolve } from 'node:path'
import {
  AUTOMATION_EVENT_GIT_HEAD_CHANGED,
  AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
  type ScheduleBook,
} from '@loomdesk/engine-core/automations'
import { isPathInside, type JsonObject } from '@loomdesk/engine-shared'
import { gitService } from '../git/index.ts'
import type { World } from '../world/index.ts'
import { watchFolder } from '../watch/index.ts'
import {
  type AutomationEventSource,
  type AutomationEventSourceOptions,
  createAutomationEventSources,
} from './eventSources.ts'

interface Needs extends Pick<World, 'dataDir' | 'now'> {
  log: Pick<World['log'], 'error'>
  getService(): Pick<ScheduleBook, 'ingestEvent' | 'listSpecs' | 'store'>
  /** Shorter times for the sources, for tests. */
  timing?: Pick<AutomationEventSourceOptions, 'filesDebounceMs' | 'gitPollIntervalMs'>
}

/** Other processes change automations, too. */
const SYNC_MS = 30_000

const WATCHED: Partial<Record<string, 'files' | 'gitHead'>> = {
  [AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED]: 'files',
  [AUTOMATION_EVENT_GIT_HEAD_CHANGED]: 'gitHead',
}

/** Tells automations what happens, as long as this process runs them. Folders are only watched where one waits for that. */
export class SchedulerEvents {
  readonly #needs: Needs
  readonly #runEnds: AutomationEventSource
  /** The sources, by what they watch and where. */
  readonly #sources = new Map<string, AutomationEventSource>()
  #timer: NodeJS.Timeout | undefined

  constructor(needs: Needs) {
    this.#needs = needs
    this.#runEnds = this.#createSource('', false)
  }

  start(): void {
    this.#runEnds.start()
    this.#timer ??= setInterval(() => this.sync(), SYNC_MS).unref()
    this.sync()
  }

  /** Stops all sources. After the next start, they tell of commits that were made meanwhile. */
  stop(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
    for (const source of [this.#runEnds, ...this.#sources.values()]) source.stop()
  }

  /** Takes what the engine tells of runs. */
  readonly publisher = (eventType: string, payload: JsonObject): void => this.#runEnds.publisher(eventType, payload)

  /** Follows a change of the automations. */
  sync(): void {
    if (!this.#timer) return
    const wanted = this.#listWanted()
    if (!wanted) return
    for (const [key, source] of this.#sources) {
      if (wanted.has(key)) continue
      source.stop()
      this.#sources.delete(key)
    }
    for (const [key, { workspaceRoot, watch }] of wanted) {
      const source = this.#sources.get(key) ?? this.#createSource(workspaceRoot, watch)
      this.#sources.set(key, source)
      source.start()
    }
  }

  #listWanted() {
    try {
      const waiting = this.#needs.getService().listSpecs({ triggerKind: 'event', enabled: true, parseStatus: 'valid' })
      const wanted = waiting.flatMap(({ eventType = '', workspaceRoot: givenRoot }) => {
        const watch = WATCHED[eventType]
        // Written in two ways, one folder would tell everything twice.
        return watch && givenRoot?.trim() ? [{ workspaceRoot: resolve(givenRoot.trim()), watch }] : []
      })
      return new Map(
        wanted.map((source): [string, typeof source] => [`${source.watch} ${source.workspaceRoot}`, source]),
      )
    } catch (err) {
      this.#needs.log.error({ err }, 'no se pudieron listar los proyectos con automatizaciones')
      return undefined
    }
  }

  #createSource(
    workspaceRoot: string,
    watchWorkspace: AutomationEventSourceOptions['watchWorkspace'],
  ): AutomationEventSource {
    const { dataDir, getService, log, now, timing } = this.#needs
    return createAutomationEventSources({
      ...timing,
      workspaceRoot,
      watchWorkspace,
      now,
      ingestEvent: (event) => getService().ingestEvent(event),
      listCauses: (fromMs, toMs) =>
        getService().store.listCausesBetween(new Date(fromMs).toISOString(), new Date(toMs).toISOString()),
      readGitHead: gitService.readHead,
      readGitHeadTime: gitService.readHeadTime,
      watchDirectory: (folder, listener) =>
        watchFolder(folder, (changes) => {
          // In a project around the application's own folder, each event would be a change of files.
          const others =
            changes === 'rescan' ? changes : changes.filter(({ path }) => !isPathInside(dataDir, join(folder, path)))
          listener(others)
        }),
      onError: (err) => log.error({ err, workspaceRoot }, 'fallo el vigilante de eventos del proyecto'),
    })
  }
}
