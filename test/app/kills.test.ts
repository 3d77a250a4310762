/*
 * Kills the application twice for each seed, and expects every start, also the one after the last
 * kill, to report an empty list.
 */
import { expect, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { RoughWork } from './roughWork.ts'

const KILLS_PER_SEED = 2
const { LOOMDESK_KILLS: kills = 10, LOOMDESK_KILL_SEED: firstSeed = Date.now() % 1_000_000 } = process.env
/**
 * 10 kills make 5 seeds, so a first seed of 42 gives 42 to 46.
 */
const seeds = Array.from({ length: Number(kills) / KILLS_PER_SEED }, (_, index) => Number(firstSeed) + index)

test.concurrent.for(seeds)(
  'killed at any moment, it goes on with everything (npm run test:kill %i)',
  async (seed, run) => {
    const work = await RoughWork.begin(new Computer(run), seed)
    run.onTestFinished(() => work.end())
    expect(await work.start()).toEqual([])
    for (let kill = 0; kill < KILLS_PER_SEED; kill++) {
      await work.continueUntilKilled()
      expect(await work.start()).toEqual([])
    }
  },
)
