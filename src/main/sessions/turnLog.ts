import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode, readFileStamp, StoredFile } from '@loomdesk/engine-shared/storage'
import { isRecord } from '@loomdesk/engine-shared'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import { z } from 'zod'
import { measureWork } from '../../shared/liveTurn.ts'
import type { ServiceBase } from '../service/index.ts'

const MAX_TURNS_PER_SESSION = 1000

const TurnFile = z.looseObject({ turns: z.array(z.custom<TurnStamp>(isRecord)) })

/** How often and when a model served a session. */
export interface ModelUse extends Pick<TurnStamp, 'provider' | 'model' | 'account'> {
  turns: number
  lastUsedAt: number
}

/** What each finished turn of a session took, in `turns/<session id>.json`. */
export class TurnLog {
  readonly #folder: string
  readonly #log: ServiceBase['log']
  readonly #countedUses = new Map<string, { version: string; uses: ModelUse[] }>()

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#folder = join(dataDir, 'turns')
    this.#log = log
  }

  /** Adds a stamp. Those at or behind its place in the transcript belong to turns that are no longer there. */
  async append(sessionId: string, turn: TurnStamp): Promise<void> {
    await this.#change(sessionId, (turns) => {
      const earlier = turns.filter(({ messageCount }) => messageCount < turn.messageCount)
      return [...earlier, turn].slice(-MAX_TURNS_PER_SESSION)
    })
  }

  /** Moves the stamps along when so many messages have left the beginning of the transcript. */
  async shift(sessionId: string, removedMessages: number): Promise<void> {
    await this.#change(sessionId, (turns) => {
      const moved = turns.map((turn) => ({ ...turn, messageCount: turn.messageCount - removedMessages }))
      return moved.filter(({ messageCount }) => messageCount > 0)
    })
  }

  /** Removes the stamps of turns behind so many messages. */
  async cut(sessionId: string, messageCount: number): Promise<void> {
    await this.#change(sessionId, (turns) => turns.filter((turn) => turn.messageCount <= messageCount))
  }

  /**
   * The stamps in the order of the transcript. A damaged log is set aside and raises an error once; after that a new one
   * begins.
   */
  read(sessionId: string): TurnStamp[] {
    return this.#open(sessionId).read().turns
  }

  /** How long agents have worked in these sessions. The sum is too small when not all of their turns are known. */
  sessionsDuration(sessionIds: readonly string[]): { durationMs: number; truncated: boolean } {
    let durationMs = 0
    let truncated = false
    for (const sessionId of sessionIds) {
      const turns = this.#readIfPossible(sessionId)
      for (const turn of turns ?? []) durationMs += measureWork(turn)
      truncated ||= !turns || turns.length >= MAX_TURNS_PER_SESSION
    }
    return { durationMs, truncated }
  }

  /**
   * The models of a session, as far as its log can be read. It is read again only when it has changed, because this is
   * asked for all sessions at once.
   */
  readModelUses(sessionId: string): readonly ModelUse[] {
    const path = this.#pathOf(sessionId)
    const version = readFileStamp(path)
    if (version === '') return []
    let counted = this.#countedUses.get(sessionId)
    if (counted?.version !== version) {
      counted = { version, uses: countUses(this.#readIfPossible(sessionId) ?? []) }
      this.#countedUses.set(sessionId, counted)
    }
    return counted.uses
  }

  delete(sessionId: string): void {
    rmSync(this.#pathOf(sessionId), { force: true })
    this.#countedUses.delete(sessionId)
  }

  /** Removes the logs of sessions that no longer exist, and answers how many. Without any session it removes none. */
  sweepOrphans(liveSessionIds: readonly string[]): number {
    if (liveSessionIds.length === 0) return 0
    const live = new Set(liveSessionIds.map((id) => `${id}.json`))
    const orphans = this.#listFiles().filter((name) => !live.has(name))
    for (const name of orphans) rmSync(join(this.#folder, name), { force: true })
    return orphans.length
  }

  /**
   * Answers nothing for a damaged log, which must not hinder what concerns all sessions, such as beginning a new one.
   */
  #readIfPossible(sessionId: string): TurnStamp[] | undefined {
    try {
      return this.read(sessionId)
    } catch (error) {
      this.#log.error({ err: error, sessionId }, 'The turns of a session are not known')
      return undefined
    }
  }

  async #change(sessionId: string, change: (turns: TurnStamp[]) => TurnStamp[]): Promise<void> {
    await this.#open(sessionId).change((file) => ({ ...file, turns: change(file.turns) }))
  }

  #open(sessionId: string): StoredFile<z.infer<typeof TurnFile>> {
    const path = this.#pathOf(sessionId)
    return new StoredFile(path, {
      schema: TurnFile,
      empty: { turns: [] },
      onDamage({ error }) {
        const fault = error instanceof SyntaxError ? 'is not valid JSON' : 'has an unexpected shape'
        const detail = error instanceof SyntaxError ? `: ${error.message}` : ''
        throw new Error(`Turn log for session "${sessionId}" ${fault} (${path})${detail}`, { cause: error })
      },
    })
  }

  #listFiles(): string[] {
    try {
      const entries = readdirSync(this.#folder, { withFileTypes: true })
      return entries.filter((entry) => entry.isFile() && entry.name.endsWith('.json')).map(({ name }) => name)
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return []
      throw error
    }
  }

  #pathOf(sessionId: string): string {
    if (sessionId === '') throw new Error('turnLogStore requires a non-empty sessionId')
    if (/[/\\]|\.\./.test(sessionId)) throw new Error(`Invalid sessionId for turnLogStore: "${sessionId}"`)
    return join(this.#folder, `${sessionId}.json`)
  }
}

function countUses(turns: readonly TurnStamp[]): ModelUse[] {
  const byModel = Map.groupBy(turns, ({ provider, model, account }) => JSON.stringify([provider, model, account]))
  return [...byModel.values()].map((group) => {
    const { provider, model, account } = group[0] as TurnStamp
    return { provider, model, account, turns: group.length, lastUsedAt: Math.max(...group.map((turn) => turn.endedAt)) }
  })
}
