/*
 * Runs the sweep against a plan store on the disk, with a clock that the test moves by whole days.
 * It follows three plans: one that is never live, one that is live again in between, and one that
 * is live whenever anything is.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { PlanStore } from './planStore.ts'
import { sweepPlans } from './sweepPlans.ts'

test('a plan goes with all that it has left when nothing has known it for a month', async () => {
  const day = 24 * 60 * 60 * 1000
  let today = 0
  const base = openTestBase({ now: () => today * day })
  const store = new PlanStore(base)
  const images = ['data:image/png;base64,QUJD']
  for (const key of ['lost', 'passing', 'live']) {
    await store.userEdit(key, [{ op: 'add', id: 'a', title: 'A', status: 'pending', type: 'task', images }])
  }
  const folder = join(base.dataDir, 'plans')
  writeFileSync(join(folder, 'lost.json.corrupt-0'), '{')
  const sweep = (...live: string[]) => sweepPlans({ ...base, store, listLivePlans: () => live })

  await sweep('live')
  today = 20
  await sweep('live', 'passing')
  today = 40
  // An empty list ends the sweep before it reads its record, so even `lost`, gone for 40 days,
  // stays.
  await sweep()
  expect(store.listPlans().toSorted()).toEqual(['live', 'lost', 'passing'])
  // `lost` is on record since day 0, and 40 days exceed the 30. `passing` left the record on day
  // 20, so its month begins anew today.
  await sweep('live')
  expect(store.listPlans().toSorted()).toEqual(['live', 'passing'])
  expect(readdirSync(folder).filter((name) => name.startsWith('lost'))).toEqual([])
})
