import { mkdirSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { JsonObject } from '@loomdesk/engine-shared'
import { hasErrorCode, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { CronEventLogRecord, CronRunRecord, CronSpecRecord } from './cronRecords.ts'
import { type CronSpecsLocation, resolveCronSpecsDir } from './specFile.ts'

export interface RunUsage {
  inputTokens?: number | undefined
  outputTokens?: number | undefined
  cacheReadTokens?: number | undefined
  cacheWriteTokens?: number | undefined
  /** In US dollars. */
  totalCost?: number | undefined
}

export interface RunToolCall {
  name: string
  durationMs?: number | undefined
  error?: string | undefined
}

/** What a run has left. All of it may be missing. */
export interface RunReportData {
  /** What has set it off. */
  triggerEvent?: TriggerEvent | undefined
  error?: string | undefined
  /** The agent's last words. */
  finalText?: string | undefined
  usage?: RunUsage | undefined
  durationMs?: number | undefined
  toolCalls?: readonly RunToolCall[] | undefined
}

type TriggerEvent = Pick<
  CronEventLogRecord,
  'dedupeKey' | 'eventId' | 'eventType' | 'occurredAt' | 'source' | 'subject'
> & { attributes?: JsonObject }

interface RunReport {
  specs: CronSpecsLocation
  /** As it ends. */
  run: CronRunRecord
  spec: CronSpecRecord
  data: RunReportData
}

const RUN_ID = /^[\w-]+$/

/** Where the reports lie. Nobody looks for automations there. */
function resolveCronReportsDir(specs: CronSpecsLocation): string {
  return join(resolveCronSpecsDir(specs), 'reports')
}

/** Writes what became of a run, for people to read, and answers the file's path. */
export function writeCronRunReport({ specs, run, spec, data }: RunReport): string {
  const path = resolveReportPath(run.runId, specs)
  mkdirSync(resolveCronReportsDir(specs), { recursive: true })
  writeFileAtomic(path, `${buildFrontmatter(run, spec, data.triggerEvent)}\n${buildBody(data)}`)
  return path
}

/** Nothing when the run has not ended, or its report was removed. */
export async function readCronRunReport(runId: string, specs: CronSpecsLocation): Promise<string | undefined> {
  const path = resolveReportPath(runId, specs)
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    return undefined
  }
}

/** False when there was none. */
export async function deleteCronRunReport(runId: string, specs: CronSpecsLocation): Promise<boolean> {
  try {
    await rm(resolveReportPath(runId, specs))
    return true
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    return false
  }
}

/** Says which run of which automation it was. */
function buildFrontmatter(run: CronRunRecord, spec: CronSpecRecord, triggerEvent?: TriggerEvent): string {
  const fields = {
    runId: run.runId,
    specId: spec.specId,
    externalId: spec.externalId,
    title: spec.title,
    triggerKind: run.triggerKind,
    status: run.status,
    sourcePath: spec.sourcePath,
  }
  const others = {
    sessionId: run.sessionId,
    startedAt: run.startedAt,
    completedAt: run.completedAt,
    triggerEventId: run.triggerEventId,
    triggerEventType: triggerEvent?.eventType,
    triggerEventSource: triggerEvent?.source,
    triggerEventSubject: triggerEvent?.subject,
  }
  const known = Object.entries(others).filter(([, value]) => value)
  // A JSON text is a YAML one, on a single line.
  const lines = [...Object.entries(fields), ...known].map(
    ([key, value]) => `${key}: ${JSON.stringify(value)}
`,
  )
  return `---\n${lines.join('')}---\n`
}

/** The sections that have something to say. */
function buildBody({ triggerEvent, error, finalText, usage, durationMs, toolCalls = [] }: RunReportData): string {
  const usageLines = usage
    ? toLines({
        inputTokens: usage.inputTokens,
        outputTokens: usage.outputTokens,
        cacheReadTokens: usage.cacheReadTokens,
        cacheWriteTokens: usage.cacheWriteTokens,
        // Sums of fractions have digits that mean nothing.
        totalCostUsd: usage.totalCost === undefined ? undefined : Number(usage.totalCost.toPrecision(9)),
        durationMs,
      })
    : ''
  const sections = {
    'Trigger Event': triggerEvent && describeEvent(triggerEvent),
    Error: error,
    Summary: finalText?.trim(),
    Usage: usageLines,
    'Tool Calls': toolCalls.map(describeCall).join('\n'),
  }
  return Object.entries(sections)
    .flatMap(([heading, text]) => (text ? `## ${heading}\n\n${text}\n` : []))
    .join('\n')
}

function describeEvent(event: TriggerEvent): string {
  const { eventId, eventType, source, subject, occurredAt, dedupeKey, attributes } = event
  return toLines({
    eventId,
    eventType,
    source,
    subject: subject || undefined,
    occurredAt,
    dedupeKey: dedupeKey || undefined,
    attributes: attributes && JSON.stringify(attributes),
  })
}

function describeCall({ name, durationMs, error }: RunToolCall): string {
  return `- ${name}${durationMs === undefined ? '' : ` (${durationMs}ms)`}${error ? ` error: ${error}` : ''}`
}

function toLines(values: Readonly<Record<string, string | number | undefined>>): string {
  return Object.entries(values)
    .flatMap(([name, value]) => (value === undefined ? [] : `- ${name}: ${value}`))
    .join('\n')
}

/** Somebody from outside may name the run. */
function resolveReportPath(runId: string, specs: CronSpecsLocation): string {
  if (!RUN_ID.test(runId)) throw new Error(`"${runId}" is not the id of a run.`)
  return join(resolveCronReportsDir(specs), `${runId}.md`)
}
