import type { ChecklistDetail, ChecklistItem, ChecklistStatus } from '@loomdesk/ipc/areas/checklist'
import { toSlug } from './slug.ts'

/** Writes a checklist as a document. Its words are Spanish whatever language the names have, so that files stay comparable. */
export function checklistToMarkdown(
  { title, categories, items }: Pick<ChecklistDetail, 'title' | 'categories' | 'items'>,
  nameStatus: (status: ChecklistStatus) => string,
  ungrouped: string,
): string {
  const counted = items.filter(({ status }) => status !== 'discarded')
  const done = counted.filter(({ status }) => status === 'done').length
  const progress = counted.length > 0 ? Math.round((done / counted.length) * 100) : 0
  const listGroup = (name: string, group: readonly ChecklistItem[]) => [
    '',
    `## ${name}`,
    ...group.flatMap((item) => listItem(item, nameStatus(item.status))),
  ]
  const free = items.filter(({ categoryId }) => categoryId === null)
  const lines = [
    `# ${title}`,
    '',
    `Avance: ${progress} % (${done} de ${counted.length})`,
    ...(free.length > 0 ? listGroup(ungrouped, free) : []),
    ...categories.flatMap(({ id, title: name }) =>
      listGroup(
        name,
        items.filter(({ categoryId }) => categoryId === id),
      ),
    ),
  ]
  return lines.map((line) => `${line}\n`).join('')
}

/** Where the document belongs among those of the project's folder. */
export function checklistPath(title: string): string {
  return `checklists/${toSlug(title) || 'checklist'}.md`
}

function listItem(item: ChecklistItem, label: string): string[] {
  const { title, status, startDate, dueDate, endDate, detail, comments } = item
  const name = status === 'discarded' ? `~~${title}~~` : title
  const dates = [
    startDate && `inicio ${writeDate(startDate)}`,
    dueDate && `estimada ${writeDate(dueDate)}`,
    endDate && `fin ${writeDate(endDate)}`,
  ].filter(Boolean)
  return [
    [`- [${status === 'done' ? 'x' : ' '}] ${name} — ${label}`, ...dates].join(' · '),
    ...listLines(detail).map((line) => `  ${line}`),
    ...listLines(comments).map((line) => `  > ${line}`),
  ]
}

/** "2026-11-20" is written as "20-11-26". */
const writeDate = (date: string) => date.slice(2).split('-').toReversed().join('-')

const listLines = (text: string) => (text === '' ? [] : text.split(/\r?\n/))
