/*
 * Takes the deliverable channels from end to end: runs and artifacts are written straight into the
 * stores, then listed, opened and changed through `invoke`. It covers a run with artifacts, a run
 * without a session, and ids that exist but do not belong together.
 */
import { join } from 'node:path'
import { SqliteCronStore } from '@loomdesk/engine-core/automations'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

test('a person finds what a run has left, and nothing of other sessions', async () => {
  const { artifactStore, create, dataDir, invoke, project } = await openAgentWorld()
  const store = new SqliteCronStore({ dbPath: join(dataDir, 'automations.db') })
  // Without a sessionId the run is only enqueued, not completed, so it has no session whose files
  // could be listed.
  const createRun = (sessionId?: string) => {
    // The pattern is due once a year, at midnight on 1 January, so the clock hardly interferes
    // with the runs made here.
    const schedule = { name: 'Review', prompt: 'Review.', cronPattern: '0 0 1 1 *', workspaceRoot: project }
    const { externalId: scheduleId } = store.createHubSchedule(schedule)
    const { runId } = store.enqueueHubScheduleRun(scheduleId)!
    if (sessionId !== undefined) store.completeRun(runId, { status: 'done', sessionId })
    return { scheduleId, runId }
  }
  const [sessionId, otherId] = [await create(), await create()]
  const write = (kept: object) =>
    artifactStore.write({
      sessionId,
      ownerId: 'agent',
      toolCallId: 'a',
      content: '',
      mimeType: 'text/markdown',
      ...kept,
    })
  const finding = { file: 'a.ts', line: 3, summary: 'Never ends' }
  const found = { ...finding, priority: 'high', category: 'bug', scenario: 'Always.' } as const
  // '# Café' has 6 characters but 7 bytes in UTF-8, hence the sizeBytes of 7 below. Priority,
  // category and scenario are stored with the finding, but the channel leaves them out.
  const report = await write({ content: '# Café', filename: 'report.md', findings: [found] })
  // The bytes 1 and 2 make 'AQI=' in base64, the form in which files other than text are returned.
  const image = await write({ content: Buffer.from([1, 2]), mimeType: 'image/png', toolCallId: 'b' })
  const other = await write({ sessionId: otherId })

  const run = createRun(sessionId)
  const idle = createRun()
  store.close()
  const listed = await invoke('scheduler:deliverables', run)
  expect(listed).toContainEqual({
    ...run,
    artifactId: report.artifactId,
    name: 'report.md',
    mimeType: 'text/markdown',
    sizeBytes: 7,
    findings: [{ ...finding, status: 'open' }],
  })
  expect(listed).toHaveLength(2)
  const open = ({ artifactId }: { artifactId: string }) => invoke('scheduler:openDeliverable', { ...run, artifactId })
  expect([await open(report), await open(image)]).toMatchObject([{ text: '# Café' }, { base64: 'AQI=' }])
  // This artifact exists, but in the other session, so it is not in the list of this run.
  await expect(open(other)).rejects.toThrow(`El fichero ${other.artifactId} no pertenece a la ejecución ${run.runId}`)
  const { artifactId } = report
  const changed = await invoke('scheduler:updateFinding', { ...run, artifactId, ...finding, status: 'fixed' })
  expect(changed.findings).toEqual([{ ...finding, status: 'fixed' }])

  expect(await invoke('scheduler:deliverables', idle)).toEqual([])
  // Both ids exist, but the run belongs to the other schedule.
  const mixed = { ...run, runId: idle.runId }
  await expect(invoke('scheduler:deliverables', mixed)).rejects.toThrow(`No existe la ejecución ${idle.runId}`)
})
