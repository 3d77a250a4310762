import type { ChecklistItem } from '@loomdesk/ipc/areas/checklist'
import { expect, test } from 'vitest'
import { checklistPath, checklistToMarkdown } from './checklistMarkdown.ts'

const item = (fields: Partial<ChecklistItem>) =>
  ({
    categoryId: null,
    startDate: null,
    dueDate: null,
    endDate: null,
    detail: '',
    comments: '',
    ...fields,
  }) as ChecklistItem

const nameStatus = (status: string) => (status === 'done' ? 'Finalizado' : 'Descartado')

test('a checklist is written with its progress, and with what was discarded', () => {
  const items = [
    item({
      title: 'Hecho',
      status: 'done',
      categoryId: 'phase',
      startDate: '2026-11-20',
      endDate: '2026-12-01',
      detail: 'Primera\nSegunda',
      comments: 'Comentario',
    }),
    item({ title: 'Descartado', status: 'discarded' }),
  ]
  const categories = ['Fase', 'Vacía'].map((title, index) => ({
    id: index === 0 ? 'phase' : 'empty',
    checklistId: 'list',
    title,
    orderHint: index,
  }))
  expect(checklistToMarkdown({ title: 'Trabajo', categories, items }, nameStatus, 'Sin grupo')).toBe(`# Trabajo

Avance: 100 % (1 de 1)

## Sin grupo
- [ ] ~~Descartado~~ — Descartado

## Fase
- [x] Hecho — Finalizado · inicio 20-11-26 · fin 01-12-26
  Primera
  Segunda
  > Comentario

## Vacía
`)
})

test.each([
  ['Próxima versión: ¡ya!', 'checklists/proxima-version-ya.md'],
  ['¿?', 'checklists/checklist.md'],
])('%j is kept as %s', (title, path) => {
  expect(checklistPath(title)).toBe(path)
})
