/*
 * Shows the recorded history by day and by model, lets the person choose how long it is kept, and
 * exports it as CSV. The tables are summed up here from the buckets of the shared metricsHistory
 * reading, whereas the export asks the main side for a finished file. Errors of reading and of
 * exporting are held apart, so each appears beside what failed. Tables and export are offered only
 * when there is at least one bucket.
 */
import type { MetricBucket } from '@loomdesk/ipc/areas/metrics'
import { formatDay, formatTokens, formatUsd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useConfigValue, useStore } from '../../store/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, cn, InlineError, saveFile, Select, useAttempt, useBeginning } from '../ui/index.ts'
import { decodeBase64 } from '../ui/base64.ts'
import { summarizeByDay, summarizeByProviderModel } from './summarize.ts'
import { metricsHistory } from './usageReadings.ts'

const retentions = [30, 90, 365]

/** What was recorded of all days, also of accounts that are gone. */
export function MetricsSection() {
  const { t } = useTranslation()
  const { value: history, error } = useStore(metricsHistory)
  // Undefined stands for keeping everything. The select knows only strings, so it is shown as the
  // empty value and turned back into undefined on change.
  const [days, setDays] = useConfigValue('metrics.retentionDays')
  const { isBusy, error: exportError, attempt } = useAttempt()
  // Fetching and saving are one attempt, so a failure of either ends up in exportError.
  const exportMetrics = () =>
    attempt(async () => {
      const { filename, contentBase64 } = await invoke('metrics:export')
      await saveFile(filename, decodeBase64(contentBase64), 'text/csv')
    })
  // Adds a period that was set to something else, so that the select can show it: 60 gives 30, 60,
  // 90, 365. Where none is set, the 30 is a duplicate that the set drops. The comparison is needed
  // because a plain sort goes by text and would put 365 before 90.
  const kept = [...new Set([...retentions, days ?? 30])].toSorted((a, b) => a - b)
  return (
    <SectionCard title={t('usage.history')}>
      <SettingRow label={t('usage.retention')}>
        <Select
          aria-label={t('usage.retention')}
          options={[
            { value: '', label: t('usage.retentionAll') },
            ...kept.map((count) => ({ value: String(count), label: t('usage.retentionDays', { count }) })),
          ]}
          value={days ?? ''}
          onChange={({ target }) => setDays(target.value ? Number(target.value) : undefined)}
          className="w-full"
        />
      </SettingRow>
      {error && <InlineError>{error}</InlineError>}
      {history?.buckets.length === 0 && <p className="text-muted">{t('usage.historyEmpty')}</p>}
      {history && history.buckets.length > 0 && <HistoryTables buckets={history.buckets} />}
      {history && history.buckets.length > 0 && (
        <div className="flex flex-col items-start gap-2">
          <Button variant="secondary" disabled={isBusy} onClick={() => void exportMetrics()}>
            {t('usage.export')}
          </Button>
          {exportError && <InlineError>{exportError}</InlineError>}
        </div>
      )}
    </SectionCard>
  )
}

/**
 * Sums the same buckets in two ways. The days come oldest first from summarizeByDay and are turned
 * round, so that the newest stands on top.
 */
function HistoryTables({ buckets }: { buckets: readonly MetricBucket[] }) {
  const { t } = useTranslation()
  // In the same order as the figures from describe. If one changes, the other has to follow, or
  // numbers stand under the wrong heading.
  const figures = [t('usage.windows.tokens'), t('usage.turns'), t('usage.realCost')]
  return (
    <>
      <HistoryTable
        columns={[t('usage.day'), ...figures]}
        rows={summarizeByDay(buckets)
          .toReversed()
          .map((row) => [formatDay(row.date), ...describe(row)])}
      />
      <HistoryTable
        columns={[t('usage.model'), ...figures]}
        rows={summarizeByProviderModel(buckets).map((row) => [`${row.provider} · ${row.model}`, ...describe(row)])}
      />
    </>
  )
}

/**
 * Gives the cells after the name of a row. A missing cost becomes a dash, as an unknown price is
 * not a price of 0.
 */
function describe({ tokens, turns, costUsd }: { tokens: number; turns: number; costUsd?: number }): string[] {
  return [formatTokens(tokens), String(turns), costUsd === undefined ? '–' : formatUsd(costUsd)]
}

const SHOWN_FIRST = 10

/**
 * Takes rows whose first cell is the name and whose other cells match the remaining columns in
 * number and order. That name is the key of the row, so it may occur only once in a table; column
 * titles have to differ for the same reason. Each table has its own useBeginning, so the two are
 * cut and extended apart from each other.
 */
function HistoryTable({ columns, rows }: { columns: readonly string[]; rows: readonly (readonly string[])[] }) {
  const { shown, more } = useBeginning(rows, SHOWN_FIRST)
  return (
    <div>
      <table className="w-full table-fixed text-left tabular-nums">
        <thead className="text-secondary text-muted">
          <tr>
            {columns.map((column, index) => (
              <th key={column} scope="col" className={cn('pb-1 font-normal', index === 0 ? 'w-2/5' : 'text-right')}>
                {column}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {shown.map(([name, ...figures]) => (
            <tr key={name}>
              <th scope="row" className="py-1 pr-2 font-normal wrap-anywhere">
                {name}
              </th>
              {figures.map((figure, index) => (
                <td key={columns[index + 1]} className="py-1 text-right">
                  {figure}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {more}
    </div>
  )
}
