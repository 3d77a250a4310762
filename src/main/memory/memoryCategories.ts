import { join } from 'node:path'
import { readMemoryText } from './readMemoryText.ts'

export const CATEGORIES_FILE = 'CATEGORIAS.md'
/** How much of the file is read, which is many times what people write. */
export const MAX_CATEGORIES_BYTES = 64 * 1024

export interface MemoryCategory {
  name: string
  /** May hold several lines. */
  summary: string
}

interface CategoryTopic {
  topic: string
  fileName: string
  summary: string
}

/** Its end takes anything, or a strange character behind many spaces would keep the search busy for hours. */
const ENTRY = /^\s*-\s*\[([^\]]+)\]\(([^)]+)\)\s*[—-]?\s*([^]*)$/

/** The subjects into which a memory is parted, as its `CATEGORIAS.md` lists them. */
export async function readCategories(memoryDir: string): Promise<MemoryCategory[]> {
  return parseCategoriesFile(await readMemoryText(join(memoryDir, CATEGORIES_FILE), MAX_CATEGORIES_BYTES))
}

/** The file that lists the topics of a category. */
export function resolveCategoryIndexFile(memoryDir: string, category: string): string {
  return join(memoryDir, category, 'INDICE.md')
}

export async function readCategoryIndex(memoryDir: string, category: string): Promise<CategoryTopic[]> {
  return parseCategoryIndexFile(await readMemoryText(resolveCategoryIndexFile(memoryDir, category)))
}

export function parseCategoriesFile(content: string): MemoryCategory[] {
  const categories: MemoryCategory[] = []
  for (const line of content.split(/\r?\n/)) {
    const [, name, , summary = ''] = ENTRY.exec(line) ?? []
    const last = categories.at(-1)
    if (name !== undefined) categories.push({ name, summary: summary.trim() })
    else if (last && line.trim() !== '' && !line.startsWith('#')) last.summary += (last.summary && '\n') + line.trim()
  }
  return categories
}

function parseCategoryIndexFile(content: string): CategoryTopic[] {
  return content.split(/\r?\n/).flatMap((line) => {
    const [, topic, fileName, summary = ''] = ENTRY.exec(line) ?? []
    return topic === undefined || fileName === undefined ? [] : [{ topic, fileName, summary: summary.trim() }]
  })
}
