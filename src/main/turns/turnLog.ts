// What each finished turn of a session took, in `turns/<session id>.json`.

import { readdirSync, rmSync } from 'node:fs'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { isRecord } from '@loomdesk/engine-shared'
import type { TurnStamp } from '@loomdesk/ipc'
import { getDataPath, readJsonFile, withFileLock, writeJsonAtomic } from '../platform/index.ts'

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

export function deleteTurns(sessionId: string): void {
  rmSync(turnsPath(sessionId), { force: true })
}

/** Removes the logs of sessions that no longer exist, and answers how many. Without any session it removes none. */
export function sweepOrphanTurns(liveSessionIds: readonly string[]): number {
  if (liveSessionIds.length === 0) return 0
  const live = new Set(liveSessionIds.map((id) => `${id}.json`))
  const orphans = listLogs().filter((name) => !live.has(name))
  for (const name of orphans) rmSync(getDataPath('turns', name), { force: true })
  return orphans.length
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
