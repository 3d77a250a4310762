/*
 * Takes one application per seed through rounds of work and broken starts, and expects an empty
 * list of faults after each full start. The environment sets how many kills are wanted, from which
 * the seeds follow, and some seeds run a second time on a small disk.
 */
import { expect, test, type TestContext } from 'vitest'
import { Computer } from '../../support/application.ts'
import { SmallDisk } from '../../support/smallDisk.ts'
import { RoughWork } from './roughWork.ts'

const ROUNDS_PER_SEED = 2
const INTERRUPTED_STARTS = 4
const KILLS_PER_SEED = ROUNDS_PER_SEED * (1 + INTERRUPTED_STARTS)
// Without a seed, it is the same work each time. `npm run test:kill` looks for what nobody has seen yet.
const { LOOMDESK_KILLS: kills = 10, LOOMDESK_KILL_SEED: firstSeed = 1 } = process.env
/**
 * Ten kills make one seed, and 25 would make three, since a part of a seed counts as a whole one.
 */
const seeds = Array.from({ length: Math.ceil(Number(kills) / KILLS_PER_SEED) }, (_, index) => Number(firstSeed) + index)

test.concurrent.for(seeds)(
  'killed or closed at any moment, it goes on with everything (npm run test:kill %i)',
  async (seed, run) => {
    expect(await workThroughKills(run, seed, new Computer(run))).toEqual([])
  },
)

test.concurrent.for(seeds.filter((_, index) => index % 5 === 0))(
  'the same with a disk that fills up (npm run test:kill %i)',
  async (seed, run) => {
    const computer = new Computer(run)
    const disk = SmallDisk.mount(computer.dataDir) ?? run.skip('This process may not mount a disk.')
    // Registered before the hook that ends the work. Such hooks run in reverse order, so the disk
    // is unmounted last.
    run.onTestFinished(() => disk.unmount())
    expect(await workThroughKills(run, seed, computer, disk)).toEqual([])
  },
)

/** Answers what was wrong after the starts. */
async function workThroughKills(run: TestContext, seed: number, computer: Computer, disk?: SmallDisk) {
  if (seed % 5 > 0) computer.useStandInBrowser()
  const work = await RoughWork.begin(computer, seed, disk)
  run.onTestFinished(() => work.end())
  const faults = await work.start()
  // The first faults end the rounds, so later work does not blur them.
  for (let round = 0; round < ROUNDS_PER_SEED && faults.length === 0; round++) {
    await work.continueUntilEnded()
    for (let start = 0; start < INTERRUPTED_STARTS; start++) await work.interruptStart()
    faults.push(...(await work.start()))
  }
  return faults
}
