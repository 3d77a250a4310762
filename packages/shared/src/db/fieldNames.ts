import type { SqliteRow } from './sqliteDb.ts'

/** What the column "created_at" holds is called "createdAt" outside of the database. */
export function toFieldName(column: string): string {
  return column.replaceAll(/_(.)/g, (_, letter: string) => letter.toUpperCase())
}

export function toFields(row: SqliteRow): SqliteRow {
  return Object.fromEntries(Object.entries(row).map(([column, value]) => [toFieldName(column), value]))
}
