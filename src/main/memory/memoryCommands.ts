/*
 * Builds the slash commands with which people save, delete and view what a project's memory holds.
 * Saving and deleting touch no file here: they return a prompt that tells the agent what to do.
 * Viewing reads the memory folder and replies with Markdown directly. The wording comes from one
 * table with an entry for each language, chosen when a command runs.
 */
import type { ExtensionCommand } from '@loomdesk/engine-agents'
import { readCategories, readCategoryIndex } from './memoryCategories.ts'
import { scanMemoryFiles } from './memoryFiles.ts'
import { MEMORY_ENTRYPOINT_NAME, readEntrypoint } from './memoryIndex.ts'

type Language = 'en' | 'es'

interface CommandOptions {
  memoryDir: string
  /** The language in which people and agents are spoken to. */
  getLanguage: () => Language
}

/** What people ask of the memory directly. They type a slash and the name. */
export function createMemoryCommands({ memoryDir, getLanguage }: CommandOptions): ExtensionCommand[] {
  // Makes one handler for each request. The language is asked for inside the handler, so a change
  // counts from the next command without building the commands again. Input of nothing but spaces
  // gets the usage line as a reply, and no prompt is submitted.
  const ask = (request: 'remember' | 'forget') => (input: string) => {
    const { usage, prompt } = texts[getLanguage()][request]
    const text = input.trim()
    return text === '' ? { reply: usage } : { submitPrompt: prompt(memoryDir, text) }
  }
  return [
    { name: 'recordar', description: 'Guarda algo en la memoria del proyecto', handler: ask('remember') },
    { name: 'olvidar', description: 'Borra algo de la memoria del proyecto', handler: ask('forget') },
    {
      name: 'memoria',
      description: 'Muestra qué hay guardado en la memoria del proyecto',
      handler: async () => ({ reply: await describeMemory(memoryDir, texts[getLanguage()].status) }),
    },
  ]
}

async function describeMemory(memoryDir: string, text: StatusTexts): Promise<string> {
  const lines = [`**${text.title}** — \`${memoryDir}\``, '']
  const memories = await scanMemoryFiles(memoryDir)
  // Ends before categories and index are read, so a folder with categories but no memories is also
  // reported as empty. Everything below can count on at least one memory.
  if (memories.length === 0) return [...lines, text.nothing].join('\n')

  lines.push(`${text.count(memories.length)}:`, '')
  for (const { type, fileName, description } of memories) {
    // Type and description are optional. A file `build.md` of type `project` described as `How to
    // build` gives "- `project` build.md — How to build"; with neither it gives "- build.md".
    lines.push(`- ${type ? `\`${type}\` ` : ''}${fileName}${description ? ` — ${description}` : ''}`)
  }
  const categories = await readCategories(memoryDir)
  if (categories.length > 0) lines.push('', `**${text.categories}:**`, '')
  for (const { name, summary } of categories) {
    // A summary may hold several lines, and a line break would end the list item, so `a` and `b`
    // on two lines become `a b`.
    lines.push(`- **${name}**: ${summary.replaceAll('\n', ' ')}`)
    // Read one category after another, which keeps the topics beneath their own category and in
    // the order of the file.
    for (const topic of await readCategoryIndex(memoryDir, name)) {
      lines.push(`  - [${topic.topic}](${topic.fileName}): ${topic.summary}`)
    }
  }
  const index = (await readEntrypoint(memoryDir)).trim()
  // The warning needs both to be missing: with an empty index but at least one category, the list
  // above stands without it.
  if (index !== '') lines.push('', `**${MEMORY_ENTRYPOINT_NAME}**`, '', index)
  else if (categories.length === 0) lines.push('', text.emptyIndex)
  return lines.join('\n')
}

/**
 * Taken from the table itself, so a language added to `Language` without its texts fails to
 * compile.
 */
type StatusTexts = (typeof texts)[Language]['status']

/**
 * The command names stay Spanish in both languages, so the usage lines have to change along with
 * the names above. Defined below its users, which works because they read it only when a command
 * runs.
 */
const texts = {
  es: {
    remember: {
      usage: 'Dime qué quieres que recuerde: `/recordar <lo que sea>`.',
      // `INDICE.md` and `CATEGORIAS.md` are written out here and in the English prompt. They have
      // to match the names that `memoryCategories.ts` reads, or the agent would keep its pointers
      // where `describeMemory` does not look.
      prompt: (memoryDir: string, text: string) => `Guarda esto en tu memoria (${memoryDir}):

${text}

Elige el ámbito (Personal, Proyecto o Grupo) y la categoría que mejor encaje. Comprueba antes si ya hay un documento de tema que lo cubra y actualízalo en vez de duplicar. Actualiza su puntero en el \`INDICE.md\` de la categoría (y en \`CATEGORIAS.md\` si es una categoría nueva).
Cuando acabes, di en una línea qué has guardado y dónde.`,
    },
    forget: {
      usage: 'Dime qué quieres que olvide: `/olvidar <lo que sea>`.',
      prompt: (memoryDir: string, text: string) => `Busca en tu memoria (${memoryDir}) lo relacionado con:

${text}

Borra el fichero que lo contenga y quita su puntero del índice.
Si hay varias candidatas, enséñamelas y pregunta cuál antes de borrar nada.
Si no encuentras nada, dilo — no borres por aproximación.`,
    },
    status: {
      title: 'Memoria del proyecto',
      nothing: 'Todavía no hay nada guardado.',
      count: (count: number) => `${count} ${count === 1 ? 'memoria' : 'memorias'}`,
      categories: 'Categorías',
      emptyIndex: `Aviso: hay memorias pero el índice \`${MEMORY_ENTRYPOINT_NAME}\` está vacío, así que no se cargan solas al empezar.`,
    },
  },
  en: {
    remember: {
      usage: 'Tell me what to remember: `/recordar <anything>`.',
      prompt: (memoryDir: string, text: string) => `Save this in your memory (${memoryDir}):

${text}

Choose the scope (personal, project or team) and the category that fits best. Check first whether a topic document already covers it, and update that one instead of duplicating. Update its pointer in the category's \`INDICE.md\` (and in \`CATEGORIAS.md\` when the category is new).
When you are done, say in one line what you saved and where.`,
    },
    forget: {
      usage: 'Tell me what to forget: `/olvidar <anything>`.',
      // Deleting is left to the agent's search, so the prompt itself carries the limits: ask when
      // several files fit, and delete nothing when none does. Both languages need to keep them.
      prompt: (memoryDir: string, text: string) => `Search your memory (${memoryDir}) for what has to do with:

${text}

Delete the file that holds it and remove its pointer from the index.
If there are several candidates, show them to me and ask which one before you delete anything.
If you find nothing, say so: do not delete by approximation.`,
    },
    status: {
      title: "The project's memory",
      nothing: 'Nothing is saved yet.',
      count: (count: number) => `${count} ${count === 1 ? 'memory' : 'memories'}`,
      categories: 'Categories',
      emptyIndex: `Note: there are memories, but the index \`${MEMORY_ENTRYPOINT_NAME}\` is empty, so they are not loaded at the start.`,
    },
  },
}
