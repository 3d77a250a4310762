/*
 * Checks that contradicting command rules are still saved and merely lead to a warning in the log.
 */
import { allowedCommands, deniedCommands } from '@loomdesk/ipc/areas/permission'
import { expect, onTestFinished, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { reviewCommandRules } from './reviewCommandRules.ts'

test('rules that contradict each other are stored, and the log says so', async () => {
  const base = openTestBase()
  const { config, logged } = base
  onTestFinished(reviewCommandRules(base))
  await config.set(deniedCommands, ['rm -rf'])
  expect(logged).toEqual([])
  // The contradiction arises only now, with `rm` allowed and `rm -rf` denied. The warning names
  // the setting changed last.
  await config.set(allowedCommands, ['rm'])
  expect(config.get(allowedCommands)).toEqual(['rm'])
  expect(logged).toMatchObject([{ context: { key: 'permissions.bashAllow' } }])
})
