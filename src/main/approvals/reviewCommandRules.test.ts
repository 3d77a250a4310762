import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { allowedCommands, deniedCommands } from '@loomdesk/ipc/areas/permission'
import { expect, onTestFinished, test } from 'vitest'
import { ConfigStore } from '../platform/index.ts'
import { reviewCommandRules } from './index.ts'

test('rules that contradict each other are stored, and the log says so', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'rules-'))
  const config = new ConfigStore(join(folder, 'config.json'))
  const warnings: object[] = []
  const stop = reviewCommandRules({ config, log: { warn: (context) => void warnings.push(context) } })
  onTestFinished(() => {
    stop()
    rmSync(folder, { recursive: true })
  })
  await config.set(deniedCommands, ['rm -rf'])
  expect(warnings).toEqual([])
  await config.set(allowedCommands, ['rm'])
  expect(config.get(allowedCommands)).toEqual(['rm'])
  expect(warnings).toMatchObject([{ key: 'permissions.bashAllow' }])
})
