/*
 * Checks how the effects derived from a state and the state made from them fit together. The same
 * three items serve as runs, artifacts and team memory, so one undo to run 3 shows how differently
 * each kind is treated.
 */
import type { RewindState } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { deriveRewindEffects, needsDecision, nextRewindState } from './rewindEffects.ts'

/**
 * An item without `runCount` counts as run 0 and stays; 3 is still within the target, 4 is past
 * it.
 */
const items = [{ id: 'old' }, { id: 'kept', runCount: 3 }, { id: 'gone', runCount: 4 }]
const state: RewindState & { own: string } = {
  runs: items,
  artifacts: items,
  teamMemory: items,
  sessionContinuity: { coveredRunCount: 5 },
  own: 'mine',
}

test.each([
  ['rewind', ['old', 'kept']],
  ['preserve', ['old', 'kept', 'gone']],
])('an undo to run 3 invalidates what came later, and the caller decides "%s" for the team', (decision, remembered) => {
  // Team memory holds an item of run 4, so without a decision the effects ask for one.
  expect(needsDecision(deriveRewindEffects({ state }, 3))).toBe(true)
  const effects = deriveRewindEffects({ state, teamMemoryDecision: decision }, 3)
  expect(effects).toMatchObject({
    runsInvalidated: ['gone'],
    toolsInvalidated: [],
    artifactsDetached: ['gone'],
    sessionContinuity: 'mark-stale',
    memory: { individual: 'preserve', organization: 'preserve', team: decision },
  })
  // Detached artifacts stay in the state, while coverage drops from 5 to 3. That makes the second
  // derivation find it covered.
  const next = nextRewindState(state, 3, effects)
  expect(next).toStrictEqual({
    runs: items.slice(0, 2),
    artifacts: items,
    teamMemory: items.filter(({ id }) => remembered.includes(id)),
    sessionContinuity: { coveredRunCount: 3 },
    own: 'mine',
  })
  // A second undo finds nothing more to do.
  expect(deriveRewindEffects({ state: next, teamMemoryDecision: decision }, 3)).toMatchObject({
    runsInvalidated: [],
    sessionContinuity: 'preserve',
  })
})
