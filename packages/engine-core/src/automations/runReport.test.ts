/*
 * Writes reports for one queued run into a temporary folder, reads them back and compares header
 * and body separately. The writes share a run id and so a path, each replacing the report before
 * it. The last steps delete that file and expect it gone.
 */
import { parse } from 'yaml'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { deleteCronRunReport, type HubScheduleInput, readCronRunReport, SqliteCronStore } from './index.ts'
import { type RunReportData, writeCronRunReport } from './runReport.ts'
import { splitFrontmatter } from './specFile.ts'

/**
 * The colon, the quotes and the line break would upset a bare YAML value; the title must survive
 * parsing unchanged.
 */
const INPUT: HubScheduleInput = {
  name: 'Builds: "nightly"\nand weekly',
  eventType: 'git.head.changed',
  workspaceRoot: '/repo',
}

test('a report says which run it was and what it has left, and nothing that is not known', async () => {
  const specs = { dataDir: useFolder() }
  const store = new SqliteCronStore({ dbPath: ':memory:' })
  const spec = store.createHubSchedule(INPUT)
  const run = store.enqueueHubScheduleRun(spec.externalId)!
  // The report needs only the two records, so the store can close before anything is written.
  store.close()
  const write = async (data: RunReportData) => {
    writeCronRunReport({ specs, run, spec, data })
    return splitFrontmatter((await readCronRunReport(run.runId, specs)) ?? '')
  }

  // The final text is blank once trimmed, so no Summary section appears.
  const failed = await write({ error: 'No network', finalText: ' ' })
  expect(failed.body).toBe('\n## Error\n\nNo network\n')
  expect(parse(failed.frontmatter ?? '')).toEqual({
    runId: run.runId,
    specId: spec.specId,
    externalId: spec.externalId,
    title: INPUT.name,
    triggerKind: 'manual',
    status: 'queued',
    sourcePath: spec.sourcePath,
  })

  const event = { eventId: 'e1', eventType: 'git.head.changed', source: 'git', occurredAt: '2026-03-02T08:00:00Z' }
  // The empty subject is left out, but empty attributes are printed, since they become the text
  // {}.
  const done = await write({
    triggerEvent: { ...event, subject: '', attributes: {} },
    finalText: ' All green.\n',
    usage: { inputTokens: 7, totalCost: 0.01 },
    durationMs: 1200,
    toolCalls: [{ name: 'read_files' }, { name: 'run_commands', durationMs: 15, error: 'exit 1' }],
  })
  expect(done.body).toBe(`
## Trigger Event

- eventId: e1
- eventType: git.head.changed
- source: git
- occurredAt: 2026-03-02T08:00:00Z
- attributes: {}

## Summary

All green.

## Usage

- inputTokens: 7
- totalCostUsd: 0.01
- durationMs: 1200

## Tool Calls

- read_files
- run_commands (15ms) error: exit 1
`)
  // A duration is printed only along with usage, so by itself it leaves no section, just the line
  // break after the header.
  expect((await write({ durationMs: 5 })).body).toBe('\n')

  // The id is matched against a pattern before any path is built from it, so this one never
  // reaches the disk.
  await expect(readCronRunReport('../secrets', specs)).rejects.toThrow('../secrets')
  expect([await deleteCronRunReport(run.runId, specs), await deleteCronRunReport(run.runId, specs)]).toEqual([
    true,
    false,
  ])
  expect(await readCronRunReport(run.runId, specs)).toBeUndefined()
})
