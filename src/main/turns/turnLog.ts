// What each finished turn of a session took, in `turns/<session id>.json`.

import { readdirSync, rmSync, statSync } from 'node:fs'
import { hasErrorCode, readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { isRecord } from '@loomdesk/engine-shared'
import type { TurnStamp } from '@loomdesk/ipc/areas/session'
import { getDataPath, logger } from '../platform/index.ts'

const MAX_TURNS_PER_SESSION = 1000

/** Adds a stamp. Those at or behind its place in the transcript belong to turns that are no longer there. */
export async function appendTurn(sessionId: string, turn: TurnStamp): Promise<void> {
  const path = turnsPath(sessionId)
  await withFileLock(path, () => {
    const earlier = readTurns(sessionId).filter(({ messageCount }) => messageCount < turn.messageCount)
    writeJsonAtomic(path, { turns: [...earlier, turn].slice(-MAX_TURNS_PER_SESSION) })
  })
}

/**
 * The stamps in the order of the transcript. A damaged log is set aside and raises an error once; after that a new one
 * begins.
 */
export function readTurns(sessionId: string): TurnStamp[] {
  const path = turnsPath(sessionId)
  const { turns } = readJsonFile(path, {
    fallback: { turns: [] },
    validate: isTurnLog,
    onCorrupt({ error }) {
      const fault = error instanceof SyntaxError ? 'is not valid JSON' : 'has an unexpected shape'
      const detail = error instanceof SyntaxError ? `: ${error.message}` : ''
      throw new Error(`Turn log for session "${sessionId}" ${fault} (${path})${detail}`, { cause: error })
    },
  })
  return turns
}

/** How long a session has worked. The sum is too small when the log was cut. */
export function sessionDuration(sessionId: string): { durationMs: number; truncated: boolean } {
  const turns = readTurns(sessionId)
  const durationMs = turns.reduce((sum, turn) => sum + turn.durationMs, 0)
  return { durationMs, truncated: turns.length >= MAX_TURNS_PER_SESSION }
}

/** How often and when a model served a session. */
export interface ModelUse extends Pick<TurnStamp, 'provider' | 'model' | 'account'> {
  turns: number
  lastUsedAt: number
}

const countedUses = new Map<string, { version: string; uses: ModelUse[] }>()

/**
 * The models of a session, as far as its log can be read. It is read again only when it has changed, because this is asked
 * for all sessions at once.
 */
export function readModelUses(sessionId: string): readonly ModelUse[] {
  const path = turnsPath(sessionId)
  const file = statSync(path, { throwIfNoEntry: false })
  if (!file) return []
  const version = [file.ino, file.mtimeMs, file.size].join(' ')
  let counted = countedUses.get(path)
  if (counted?.version !== version) {
    counted = { version, uses: countUses(readTurnsIfPossible(sessionId)) }
    countedUses.set(path, counted)
  }
  return counted.uses
}

export function deleteTurns(sessionId: string): void {
  const path = turnsPath(sessionId)
  rmSync(path, { force: true })
  countedUses.delete(path)
}

/** Removes the logs of sessions that no longer exist, and answers how many. Without any session it removes none. */
export function sweepOrphanTurns(liveSessionIds: readonly string[]): number {
  if (liveSessionIds.length === 0) return 0
  const live = new Set(liveSessionIds.map((id) => `${id}.json`))
  const orphans = listLogs().filter((name) => !live.has(name))
  for (const name of orphans) rmSync(getDataPath('turns', name), { force: true })
  return orphans.length
}

/** One damaged log must not keep the person from beginning a new session. */
function readTurnsIfPossible(sessionId: string): TurnStamp[] {
  try {
    return readTurns(sessionId)
  } catch (error) {
    logger.error({ err: error, sessionId }, 'The models of a session are not known')
    return []
  }
}

function countUses(turns: readonly TurnStamp[]): ModelUse[] {
  const byModel = Map.groupBy(turns, ({ provider, model, account }) => JSON.stringify([provider, model, account]))
  return [...byModel.values()].map((group) => {
    const { provider, model, account } = group[0] as TurnStamp
    return { provider, model, account, turns: group.length, lastUsedAt: Math.max(...group.map((turn) => turn.endedAt)) }
  })
}

function listLogs(): string[] {
  try {
    const entries = readdirSync(getDataPath('turns'), { withFileTypes: true })
    return entries.filter((entry) => entry.isFile() && entry.name.endsWith('.json')).map(({ name }) => name)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  }
}

function turnsPath(sessionId: string): string {
  if (sessionId === '') throw new Error('turnLogStore requires a non-empty sessionId')
  if (/[/\\]|\.\./.test(sessionId)) throw new Error(`Invalid sessionId for turnLogStore: "${sessionId}"`)
  return getDataPath('turns', `${sessionId}.json`)
}

function isTurnLog(value: unknown): value is { turns: TurnStamp[] } {
  return isRecord(value) && Array.isArray(value.turns)
}
